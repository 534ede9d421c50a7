// Service "temp-service": collects slowly changing temperatures, so that the host need not wake for each value. The
// host selects the streams and their rates.
#include <algorithm>

#include "hub/framework/log.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/table.h"
#include "hub/sensors/temperature/stream.h"
#include "kernel/image/version.h"

namespace {
class TempService final : public HMXService {
 public:
  IoStatus init(RunLoop&) override {
    for (TemperatureStream* const stream : streams_) stream->service = record;
    return IoStatus::ok;
  }
  IoStatus start(RunLoop& run_loop) override {
    for (TemperatureStream* const stream : streams_) stream->init(run_loop);
    return IoStatus::ok;
  }
  void systemReady(RunLoop&) override {
    for (u32 i = 0; i < streams_.size(); ++i) available_ |= (streams_[i]->probe() == IoStatus::ok) << i;
  }

  bool matchesUsage(u32 page, u32 usage) override {
    return page == kSensorUsagePage && usage == kTemperatureBatchUsage;
  }
  IoStatus getReportDescriptor(Writer& out) override {
    constexpr u8 kHead[] = {0x06, 0x00, 0xFF, 0x95, 0x01, 0x15, 0x00,
                            0x26, 0xFF, 0x00, 0x09, 0x55, 0xA1, 0x01};
    out.write(kHead);
    for (const u8 report : {kChipPackageBatch, kRadioBatch, kSystemControllerBatch})
      out.write(std::array<u8, 10>{0x09, report, 0x85, report, 0x76, 0x80, 0x04, 0x82, 0x22, 0x01});
    out.write(u8{0xC0});
    return out.fits() ? IoStatus::ok : IoStatus::bad_argument;
  }

  IoStatus getReport(Bytes request, Writer& out) override {
    if (request.size() != 1) return refuse("inReportBufferLength == 1");
    const u8 report = std::to_integer<u8>(request[0]);
    const auto answer = [&](const auto&... values) {
      return out.write(report) && (out.write(values) && ...) ? IoStatus::ok
                                                             : HMX_failure(IoStatus::bad_argument);
    };
    switch (report) {
      case kAvailableStreams: return answer(available_);
      case kMode: return answer(mode_);
      case kEnabledStreams: return answer(enabled_);
      case kTime: return answer(HMX_timebase_now(), kTickRate);
      case kVersionText: {
        std::array<char, 31> text{};
        std::string_view(KSQ_client_version_string).copy(text.data(), text.size() - 1);
        return answer(text);
      }
      default: return IoStatus::unsupported;
    }
  }

  IoStatus setReport(Bytes report, Writer&) override {
    if (report.empty()) return refuse("inReportBuffer");
    if (report.size() != 2) return refuse("inReportBufferLength == 2");
    if (!available_) return refuse("_has_sensors_for_streams", IoStatus::not_permitted);
    const u8 value = std::to_integer<u8>(report[1]);
    switch (std::to_integer<u8>(report[0])) {
      case kMode:
        if (enabled_ || value >= TemperatureStream::kModeCount) return HMX_failure(IoStatus::bad_argument);
        mode_ = value;
        return IoStatus::ok;
      case kEnabledStreams: return enable(value);
      default: return IoStatus::unsupported;
    }
  }

 private:
  enum ReportId : u8 { kAvailableStreams = 1, kMode = 2, kEnabledStreams = 3, kTime = 14, kVersionText = 15 };
  enum Batch : u8 { kChipPackageBatch = 0x32, kRadioBatch, kSystemControllerBatch };
  static constexpr u32 kTickRate = 24'000'000;

  static IoStatus refuse(const char* condition, IoStatus status = IoStatus::bad_argument) {
    HMX_log(3, "AssertMacros: (%s) %s", "TempService", condition);
    return status;
  }

  IoStatus enable(u8 wanted) {
    if (wanted >> streams_.size()) return HMX_failure(IoStatus::bad_argument);
    if (wanted == enabled_) return IoStatus::ok;
    for (u32 i = 0; i < streams_.size(); ++i) {
      streams_[i]->enable(false, mode_);
      if (wanted >> i & 1) streams_[i]->enable(true, mode_);
    }
    enabled_ = wanted;
    return IoStatus::ok;
  }

  ChipTemperatureStream package_{kChipPackageBatch, "sip-temp"}, radio_{kRadioBatch, "bcm-temp"};
  SmcValueStream controller_{kSystemControllerBatch};
  const std::array<TemperatureStream*, 3> streams_{&package_, &radio_, &controller_};
  u8 available_ = 0, mode_ = 0, enabled_ = 0;
};
constinit TempService temperature_batches;
}  // namespace
SERVICE(temperature_batches, temperature_batches);
