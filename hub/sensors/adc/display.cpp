// Service "disp-adc": measures the display's current for the host, as single samples or as an average for each frame.
#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/run_loops/pin_source.h"
#include "hub/framework/services/reports.h"
#include "hub/framework/services/table.h"
#include "hub/sensors/adc/frame_average.h"
#include "hub/sensors/adc/protocol.h"
#include "hub/sensors/samples.h"

namespace {
class DispADC final : public HMXService {
 public:
  IoStatus start(RunLoop& main) override {
    frame_.init<&DispADC::end_frame>(this);
    main.addEventSource(frame_);
    return IoStatus::ok;
  }

  void systemReady(RunLoop&) override {
    channel_ = HMX_service_find_by_name("disp-channel");
    if (!channel_) return HMX_log(kLogError, "Could not find %s service", "disp-channel");
    ignore(HMX_service_register_data_callback(channel_, on_sample, this, this));
  }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    switch (code) {
      case kAdcStartSampling: return start_sampling();
      case kAdcStopSampling: return stop_sampling(out);
      case kAdcEnableClient: has_client_ = true; return update_interval();
      case kAdcDisableClient: has_client_ = false; return update_interval();
      default: return HMXService::processCommand(code, data, out);
    }
  }

 private:
  static constexpr u32 kFramePin = 102, kFramePinConfiguration = 0x805;

  IoStatus update_interval() {
    // 1 microsecond requests the fastest possible rate; 0: off.
    const u32 interval = is_sampling_ || has_client_;
    return HMX_service_set_property(channel_, kReportInterval, bytes_of(interval), this);
  }

  IoStatus start_sampling() {
    HMX_log(kLogDebug, "Starting Display ADC Sampling");
    {
      const LockGuard guard(lock_);
      average_.begin();
      is_sampling_ = true;
    }
    frame_.enable();
    return update_interval();
  }

  IoStatus stop_sampling(Writer& out) {
    const auto frames = average_.frames();
    HMX_log(kLogDebug, "Stopping Display ADC Sampling w/ %d samples", static_cast<int>(frames.size()));
    frame_.disable();
    const LockGuard guard(lock_);
    is_sampling_ = false;
    const u32 count = static_cast<u32>(frames.size());
    const bool is_whole = out.write_as_much_as_fits(&count, sizeof count) &&
                          out.write_as_much_as_fits(frames.data(), frames.size_bytes());
    if (!is_whole) HMX_log(kLogError, "DispADC: sample buffer too large for command output buffer");
    return update_interval();
  }

  static void on_sample(void* self, const HMX_report& report) {
    if (report.header.type == kSensorData && report.payload.size() == sizeof(HMX_adc_sample))
      static_cast<DispADC*>(self)->handle_sample(report);
  }
  void handle_sample(const HMX_report& report) {
    const LockGuard guard(lock_);
    if (has_client_ && endpoint) HMX_endpoint_forward_report(endpoint, report);
    if (!is_sampling_ || average_.add(report.header.time, Reader(report.payload).read<s16>())) return;
    if (std::exchange(last_error_, average_.start()) != average_.start())
      HMX_log(kLogError, "DispADC: current frame sample buffer full");
  }

  void end_frame() {
    const LockGuard guard(lock_);
    if (!is_sampling_ || average_.is_full()) return;
    average_.end_frame(frame_.last_edge_time());
    if (average_.is_full()) HMX_log(kLogError, "DispADC: average frame sample buffer full");
  }

  ServiceRecord* channel_ = nullptr;
  GpioRunLoopEventSource frame_{kFramePin, kFramePinConfiguration};
  _ksq_lock lock_;  // protects the samples
  FrameAverage average_;
  bool is_sampling_ = false, has_client_ = false;
  u64 last_error_ = 0;  // start of the last frame that was logged as incomplete
};
constinit DispADC display;
}  // namespace
SERVICE(display_adc, display);
