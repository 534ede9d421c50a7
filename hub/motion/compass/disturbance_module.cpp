// Restores the magnetisation of the compass chip after magnetic disturbances, if the chip supports that (see
// disturbance_detector.h).
#include "hub/motion/activity/records.h"
#include "hub/motion/compass/disturbance_detector.h"
#include "hub/motion/core/modules.h"

namespace {
class MagneticDisturbanceModule final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override {
    using Self = MagneticDisturbanceModule;
    if (!compass_measuring_range().limits_magnitude) return;
    motion_ = &motion;
    service_ = &service;
    samples_.attach<&Self::on_magnetic_field>(this, motion);
    samples_.enable();
    activity_.attach<&Self::on_activity>(this, motion);
    activity_.signal();
  }

 private:
  void on_magnetic_field(const CompassSample& sample) {
    if (detector_.update(sample.field, sample.time, compass_measuring_range()))
      HMX_main_runloop.run([this] { demagnetize(); });
  }
  void on_activity(const ActivityResult& result) { detector_.set_moving(result.state.moving); }

  // Runs on the main run loop, because the compass takes a long time to answer, and the motion run loop must not wait
  // for it.
  void demagnetize() {
    constexpr u32 kClean = 32;
    u8 none[8];
    Writer answer(none);
    const IoStatus status =
        HMX_service_call(HMX_service_find(kSensorUsagePage, kCompassUsage), kClean, {}, answer, this);
    QVR_LOG("onRemag, sending command to remag compass, result, %d", status);
    motion_->run([this, status] { report_demagnetization(status == IoStatus::ok); });
  }
  void report_demagnetization(bool is_clean) {
    detector_.record_demagnetization(is_clean);
    topics::magnetic_disturbance.post(HMX_get_time());
    service_->publish(detector_.report());
  }

  RunLoop* motion_ = nullptr;
  QVRHMXService* service_ = nullptr;
  QVRMagneticDisturbanceDetector detector_;
  ChannelReader<CompassSample> samples_{channels::compass};
  Subscription<ActivityResult> activity_{topics::stateGroup};
};

constinit MagneticDisturbanceModule magnetic_disturbance;
}  // namespace

MOTION_MODULE(magnetic_disturbance, magnetic_disturbance);
