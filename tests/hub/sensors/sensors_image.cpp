// image: hubfw/devices.cpp hubfw/endpoints.cpp hubfw/patches.cpp hubfw/regions.cpp
// image: APPLICATION hub KERNEL release INIT_STACK 8192 HEAP 1048576 SEGMENTS images/hubfw/segments.ld
// image: TABLES _hmx_service __qvrevent _hmx_endpoint
// The always-on image with a simulated accelerometer that always measures 1 g along z. The accelerometer
// collects its samples and delivers them in groups, so that the core wakes as seldom as the clients allow.
#include "hub/framework/services/registry.h"
#include "hub/sensors/kinds/accel.h"

namespace {
constexpr ChipSetting kSupportedIntervals[] = {{20'000, 1}, {10'000, 2}, {5'000, 3}, {2'500, 4}, {1'250, 5}};

class FakeAccelerometer final : public Accel {
 public:
  constexpr FakeAccelerometer() : Accel(controller_) {}

  IoStatus start(RunLoop& run_loop) override {
    constexpr u32 kRange = 8, kCalibration = 1 << 16;
    setDeviceInfo(1, "Tests", "Played", "0");
    set_interval_table(kSupportedIntervals);
    fifo_.init<&FakeAccelerometer::drain>(this);
    run_loop.addEventSource(fifo_);
    return setDriverDefaults(kRange, 0, kCalibration, 0);
  }
  IoStatus applyFullScale(u32 range) override {
    calibration_full_scale = range;
    return IoStatus::ok;
  }
  IoStatus setEnabled(bool on) override {
    if (!on) fifo_.stop();
    return IoStatus::ok;
  }

  IoStatus configureRate(u32 interval, u32 latency, u32, u32) override {
    constexpr u32 kRoom = 64;
    interval_ = interval;
    watermark_ = std::clamp(latency / interval, 1u, kRoom);
    const u32 period = interval * watermark_;
    due_ = HMX_get_time() + period;
    fifo_.signal_every(period);
    notifyStateChange(interval, interval, watermark_ == 1 ? kSingleSamples : kBatches);
    setBatchPeriod(period);
    announceBatchPeriod(period);
    return IoStatus::ok;
  }
  IoStatus readRegisters(u32, std::span<std::byte>) override { return IoStatus::unsupported; }
  IoStatus writeRegisters(u32, Bytes) override { return IoStatus::unsupported; }

 private:
  void drain() {
    constexpr u32 kTemperature = 30 << 16;
    const u64 now = std::exchange(due_, due_ + u64{interval_} * watermark_);
    for (u32 left = watermark_; left-- > 0;)
      processSample(now - u64{left} * interval_, kTemperature, {0, 0, 1000}, left == 0);
    notifySampleTime(now);
  }

  ControllerWithClientStorage<AccelController, 18> controller_{*this, AccelController::kSelectableFilters};
  TimerRunLoopEventSource fifo_{};
  u32 interval_ = 0, watermark_ = 0;
  u64 due_ = 0;  // time of the last sample in the next batch, even if the batch is read after that time
};

constinit FakeAccelerometer accelerometer;

// Replaces the services for motion and gestures, which would keep the accelerometer on during all tests.
struct Absent final : HMXService {};
constinit Absent motion, gesture;
}  // namespace

HMXService* HMX_replacement_service(std::string_view name) {
  if (name == "accel") return &accelerometer;
  return name == "qvra" ? &motion : name == "gesture" ? &gesture : nullptr;
}
