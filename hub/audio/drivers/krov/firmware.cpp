#include "hub/audio/drivers/krov/firmware.h"

#include <memory>
#include <new>

#include "common/reader.h"
#include "hub/audio/drivers/krov/registers.h"
#include "hub/audio/failure.h"
#include "hub/framework/firmware/device.h"
#include "hub/framework/log.h"

namespace krov {
namespace {
constexpr const char* kMapperName = "KROVMapperZ7740";

class FirmwareMapper final : public KSQSegmentMapper {
 public:
  FirmwareMapper(std::span<KSQMemoryWindow> windows, u64 max_record_bytes)
      : KSQSegmentMapper(windows), max_record_bytes_(max_record_bytes) {}

  KSQ_status map(std::span<KSQFirmwareSegment> segments) override {
    constexpr u32 kMaxSegments = 18;
    if (segments.size() < 2 || segments.size() > kMaxSegments) {
      HMX_log(kLogAudioError, "%s: invalid segments %u, max %u", kMapperName,
              static_cast<u32>(segments.size()), kMaxSegments);
      return KSQ_ST_INVALID;
    }
    KSQFirmwareSegment &first = segments.front(), &last = segments.back();
    if (first.size() > max_record_bytes_ || last.size() > max_record_bytes_ - first.size()) {
      HMX_log(kLogAudioError, "%s: pre(%zu) + post(%zu) exceeds max(%zu)", kMapperName, size_t{first.size()},
              size_t{last.size()}, size_t{max_record_bytes_});
      return KSQ_ST_INVALID;
    }
    size_ = first.size() + last.size();
    records_.reset(new (std::nothrow) std::byte[size_]);
    if (!records_) {
      HMX_log(kLogAudioError, "%s: no mRegPreData", kMapperName);
      return KSQ_ST_NO_MEMORY;
    }
    first.destination = records_.get();
    last.destination = records_.get() + first.size();
    return KSQSegmentMapper::map(segments.subspan(1, segments.size() - 2));
  }
  bool is_register_segment(const KSQFirmwareSegment& segment) const {
    return segment.destination >= records_.get() && segment.destination < records_.get() + size_;
  }

 private:
  const u64 max_record_bytes_;
  std::unique_ptr<std::byte[]> records_;
  u64 size_ = 0;
};

class FirmwareDevice final : public KSQFirmwareDevice {
 public:
  explicit FirmwareDevice(FirmwareMapper& mapper) : KSQFirmwareDevice(mapper, {}), mapper_(mapper) {}

 private:
  // Writes the registers of a register segment. An invalid offset ends the segment, but the loading continues.
  KSQ_status didLoadSegment(KSQFirmwareSegment& segment) override {
    if (!mapper_.is_register_segment(segment)) return KSQ_ST_OK;
    for (Reader records({segment.destination, segment.file_size});
         records.remaining() >= sizeof(RegisterValueRecord);) {
      const auto [offset, value] = records.read<RegisterValueRecord>();
      if (offset > krov_firmware_window.size - sizeof value || offset % sizeof value) {
        HMX_log(kLogAudioError, "%s::%s() range check failed <offset,value>: <0x%x, 0x%x>", kMapperName,
                "postSegmentLoad", offset, value);
        break;
      }
      kMemory.writeReg(offset, value);
    }
    return KSQ_ST_OK;
  }

  const FirmwareMapper& mapper_;
};
}  // namespace

IoStatus load(std::span<const std::byte> image, u64 max_record_bytes) {
  FirmwareMapper mapper({&krov_firmware_window, 1}, max_record_bytes);
  FirmwareDevice device(mapper);
  KSQMemorySource source(image);
  return log_kernel_failure("mKROVCluster.loadFirmwareImage(imageBuffer, imageSize)", device.load(source),
                            IoStatus::invalid_image);
}
}  // namespace krov
