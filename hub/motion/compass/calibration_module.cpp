// Runs the compass's calibration as a motion module.
#include "hub/motion/compass/calibrator.h"
#include "hub/motion/core/modules.h"

namespace {
class CompassCalibrationModule final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override {
    using Self = CompassCalibrationModule;
    service_ = &service;
    if (!compass_measuring_range().is_found) return;
    calibrator_.start(compass_measuring_range(), publishCalibration, this);
    compass_.attach<&Self::onCompassSamples>(this, motion);
    compass_.enable();
    acceleration_.attach<&Self::onAccelSamples>(this, motion);
    acceleration_.signal();
    activity_.attach<&Self::onMotionState>(this, motion);
    activity_.signal();
    disturbance_.attach<&Self::on_disturbance>(this, motion);
    disturbance_.signal();
  }

 private:
  void onCompassSamples(const CompassSample& sample) { calibrator_.on_compass_sample(sample); }
  void onAccelSamples(const AccelerometerSample& sample) { calibrator_.onAccelSample(sample); }
  void onMotionState(const ActivityResult& result) { calibrator_.onMotionState(result.state); }
  void on_disturbance(const u64& time) { calibrator_.on_disturbance(time); }

  static void publishCalibration(void* module, const CompassCalibration& calibration) {
    CompassCalibration published = calibration;
    published.is_host_awake = static_cast<CompassCalibrationModule*>(module)->service_->is_host_awake();
    topics::compass_calibration.post(published);
  }

  QVRHMXService* service_ = nullptr;
  QVRCompassCalibrator calibrator_;
  ChannelReader<CompassSample> compass_{channels::compass};
  ChannelReader<AccelerometerSample> acceleration_{channels::accelerometer};
  Subscription<ActivityResult> activity_{topics::stateGroup};
  Subscription<u64> disturbance_{topics::magnetic_disturbance};
};

constinit CompassCalibrationModule compass_calibration;
}  // namespace

MOTION_MODULE(compass_calibration, compass_calibration);
