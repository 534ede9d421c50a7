// Measures the pressure for the modules that compute altitudes, at the rate that they need.
#include <string_view>

#include "hub/motion/core/modules.h"
#include "hub/motion/elevation/pressure_rate.h"
#include "hub/motion/feeds/compensated_pressure.h"

namespace {
class QVRPressureRateControl final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService&) override {
    using Self = QVRPressureRateControl;
    if (pressure_.registerDataCallback(on_sample, this, kEnvironmentUsagePage, kPressureUsage) !=
        IoStatus::ok)
      return;
    rate_.set_fixed_rate(has_fixed_rate_chip());
    fit_.attach();
    fit_.signal();
    activity_.attach<&Self::on_activity>(this, motion);
    activity_.enable();
    consumers_.attachWatcher<&Self::on_consumers_changed>(this, motion);
  }

  void onCommand(const MotionCommand& command) override {
    const auto* wanted = command.as<Configuration>();
    if (!wanted) return;
    QVR_LOG("[BEVressure] - Device configuration - fAlwaysOnPressureSensor: %d", wanted->pressure_always_on);
    rate_.set_sensor_always_on(wanted->pressure_always_on);
  }

 private:
  bool has_fixed_rate_chip() {
    u8 name[64];
    Writer out(name);
    const IoStatus status = HMX_service_get_property(pressure_.record(), kModel, out, this);
    if (status != IoStatus::ok)
      QVR_LOG("HMX_service_get_property(%x, %d, ...) = %d.", pressure_.record()->id, kModel, status);
    return std::string_view(reinterpret_cast<const char*>(name), out.used()).starts_with("ZPA35");
  }

  // Publishes a sample of the barometer. Called on the sensor's run loop.
  static void on_sample(void* control, const HMX_report& report) {
    if (const auto sample = sample_in_report<HMX_pressure_sample>(report, kSensorData))
      channels::barometer.push(compensate_pressure(
          *sample, report.header.time, static_cast<QVRPressureRateControl*>(control)->fit_.latest()));
  }

  void on_consumers_changed() {
    rate_.set_enabled(consumers_.pendingCount());
    setRate(rate_.interval());
  }
  void on_activity(const TimedMotionState& record) {
    rate_.update(record.state);
    setRate(rate_.interval());
  }

  void setRate(u32 interval) {
    if (std::exchange(interval_, interval) == interval) return;
    // The main run loop sends the request, because the sensor takes a long time to answer, and the motion run loop must
    // not wait for it.
    HMX_main_runloop.run([this, interval] {
      const IoStatus status = pressure_.request_samples(interval, consumers_.max_latency());
      QVR_LOG(
          "togglePressureRate,ExpectedPressureInterval,%u,ErrorSetBatchInterval,%d,"
          "ReturnedBatchIntervalMicroseconds,%u,timestamp,%llu",
          interval, status, pressure_.getPropertyU32(kLatency), HMX_get_time());
    });
  }

  QVRHMXServiceInterface pressure_;
  PressureRate rate_;
  u32 interval_ = 0;
  Subscription<PressureBiasFit> fit_{topics::pressure_bias_fit};
  Subscription<TimedMotionState> activity_{topics::recordGroup};
  QVREventGroupWatcher consumers_{channels::barometer};
};

constinit QVRPressureRateControl pressure_rate_control;
}  // namespace

MOTION_MODULE(pressure, pressure_rate_control);
