#include "hub/audio/assets/firmware_node.h"

#include "hub/audio/checksum.h"
#include "hub/audio/failure.h"

namespace {
alignas(8) constinit std::array<std::byte, KrovFirmwareNode::kMaxImageSize> memory{};
}

const std::byte* KrovFirmwareNode::getBuffer() const { return memory.data(); }

void KrovFirmwareNode::updateWithResourceNoDescriptor(Bytes image) {
  std::ranges::copy(image, memory.begin());
  size_ = static_cast<u32>(image.size());
}

IoStatus KrovFirmwareNode::load(AudioNodeBase& node, Bytes image) {
  if (image.size() > kMaxImageSize)
    return log_node_failure(FailureKind::condition,
                            "!(inPropertyDataSize > mFirmwareResource.getMemoryAllocationSize())",
                            IoStatus::overrun);
  static_cast<KrovFirmwareNode&>(node).updateWithResourceNoDescriptor(image);
  return IoStatus::ok;
}

u32 KrovFirmwareNode::checksum() const { return word_checksum(image()); }

IoStatus KrovFirmwareNode::find(Bytes address, u64 size, std::span<std::byte>& range) {
  Reader reader(address);
  const u32 start = reader.read<u32>();
  const char* const wrong = reader.failed() || reader.remaining() ? "inAddressSize == sizeof(uint32_t)"
                            : size % sizeof(u32)                  ? "(inDataSize % sizeof(uint32_t)) == 0"
                            : start > size_ || size > size_ - start
                                ? "!((startAddress + inDataSize) > mFirmwareResource.getBufferSize())"
                                : nullptr;
  if (wrong) return log_node_failure(FailureKind::condition, wrong, IoStatus::bad_argument);
  range = std::span(memory).subspan(start, size);
  return IoStatus::ok;
}
IoStatus KrovFirmwareNode::readRegister(Bytes address, std::span<std::byte> data) {
  std::span<std::byte> range;
  const IoStatus status = find(address, data.size(), range);
  if (status == IoStatus::ok) std::ranges::copy(range, data.begin());
  return status;
}
IoStatus KrovFirmwareNode::writeRegister(Bytes address, Bytes data) {
  std::span<std::byte> range;
  const IoStatus status = find(address, data.size(), range);
  if (status == IoStatus::ok) std::ranges::copy(data, range.begin());
  return status;
}

constinit const NodeProperties KrovFirmwareNode::kProperties{
    .inherited = &AudioNodeBase::kProperties,
    .own =
        {
            {kImage, nullptr, load},
            readable_property<&KrovFirmwareNode::max_image_size>(kMaxFirmwareSize, refuse),
            readable_property<&KrovFirmwareNode::getSize>(kSize, refuse),
            readable_property<&KrovFirmwareNode::checksum>(kChecksum, refuse),
            {kUnused, nullptr, refuse},
        },
};

constinit KrovFirmwareNode krov_firmware;
AUDIO_NODE(lpfw, krov_firmware);
