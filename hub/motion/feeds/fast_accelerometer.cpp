// Writes 800 samples a second to the channel of the high-rate accelerometer, from which impacts are detected.
#include "hub/motion/core/modules.h"
#include "hub/sensors/kinds/motion_sensor.h"

namespace {
struct [[gnu::packed]] HighRateAccelerometerSettings {
  static constexpr u8 kCommandCode = 40;
  u8 code = kCommandCode;
  u8 bandwidth, unused1, range, unused2;
};

class HighRateAccelerometer final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop&, QVRHMXService&) override {
    if (accelerometer_.registerDataCallback(on_sample, this, kSensorUsagePage, kAccelerometerUsage) ==
        IoStatus::ok)
      watcher_.attachWatcher<&HighRateAccelerometer::update_accelerometer_request>(this, HMX_main_runloop);
  }

  void onCommand(const MotionCommand& command) override {
    const auto* settings = command.as<HighRateAccelerometerSettings>();
    if (!settings) return;
    QVR_LOG("[FastAccel] config BW %u, FSR %u", settings->bandwidth, settings->range);
    range_ = settings->range;
    set_property(kBandwidth, settings->bandwidth);
    set_property(kRange, range_);
  }

 private:
  static constexpr u32 kBandwidth = kFilter;  // in hertz

  // Publishes a sample. Called on the accelerometer's run loop.
  static void on_sample(void*, const HMX_report& report) {
    const auto sample = sample_in_report<HMX_motion_sample>(report, kInternalAccelerationSample);
    if (sample && !sample->event)
      channels::high_rate_accelerometer.push({to_vector3(*sample), report.header.time});
  }

  // Sets a property only if its value changes, because setting it disturbs the samples.
  void set_property(u32 key, u32 value) {
    if (accelerometer_.getPropertyU32(key) != value) ignore(accelerometer_.setProperty(key, value));
  }

  void update_accelerometer_request() {
    constexpr u32 kInterval = 1250, kFastBandwidth = 400, kSlowBandwidth = 48;
    if (watcher_.pendingCount()) {
      set_property(kRange, range_);
      ignore(accelerometer_.request_samples(kInterval, watcher_.max_latency()));
      ignore(accelerometer_.setProperty(kBandwidth, kFastBandwidth));
    } else {
      ignore(accelerometer_.setProperty(kBandwidth, kSlowBandwidth));
      accelerometer_.stop();
    }
  }

  QVRHMXServiceInterface accelerometer_;
  QVREventGroupWatcher watcher_{channels::high_rate_accelerometer};
  // In g. The impact of a fall exceeds 16 g, and thus the default range of some chips.
  u32 range_ = 32;
};

constinit HighRateAccelerometer high_rate_accelerometer;
}  // namespace

MOTION_MODULE(high_rate_accelerometer, high_rate_accelerometer);
