// The pressure of the air, without what the chip's temperature does to it, while somebody wants it.
#include "hub/motion/core/modules.h"
#include "hub/motion/feeds/compensated_pressure.h"

namespace {
class PressureProducer final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop&, QVRHMXService&) override {
    if (pressure_.registerDataCallback(take_sample, this, kEnvironmentPage, kPressureUsage) != IoStatus::ok)
      return;
    fit_.attach();
    fit_.signal();
    watcher_.attachWatcher<&PressureProducer::switch_sensor>(this, HMX_main_runloop);
  }

 private:
  // On the sensor's run loop.
  static void take_sample(void* producer, const HMX_report& report) {
    if (const auto sample = sample_of<HMX_pressure_sample>(report, kInternalPressureSample))
      channels::pressure.push(
          compensated(*sample, report.header.time, static_cast<PressureProducer*>(producer)->fit_.latest()));
  }

  void switch_sensor() {
    constexpr u32 kInterval = 4166;
    const bool is_wanted = watcher_.pendingCount();
    if (std::exchange(is_on_, is_wanted) == is_wanted) return;
    ignore(pressure_.setReportInterval(is_wanted ? kInterval : 0));
    ignore(pressure_.setBatchInterval(is_wanted ? kInterval : 0));
  }

  QVRHMXServiceInterface pressure_;
  Subscription<PressureBiasFit> fit_{topics::pressure_bias_fit};
  QVREventGroupWatcher watcher_{channels::pressure};
  bool is_on_ = false;
};

constinit PressureProducer pressure_producer;
}  // namespace

MOTION_MODULE(pressure_producer, pressure_producer);
