// Runs the impact trigger and the axis estimator as a motion module, while impacts are being collected.
#include "hub/motion/attitude/reports.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/impact/axis_estimator.h"
#include "hub/motion/impact/trigger.h"

namespace {
class QVRHMXTesselTrigger final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService&) override {
    using Self = QVRHMXTesselTrigger;
    axes_.start();
    acceleration_.attach<&Self::on_acceleration>(this, motion);
    motion_.attach<&Self::on_motion>(this, motion);
  }

  void onCommand(const MotionCommand& command) override {
    const auto* wanted = command.as<ImpactCommand>();
    if (!wanted) return;
    switch (wanted->kind) {
      case ImpactCommand::kReset:
        has_triggered_ = false;
        trigger_.force(0);  // cancels a simulated impact that no sample has used yet
        enable_subscriptions(false);
        break;
      case ImpactCommand::kEnable:
        trigger_.restart();
        acceleration_.skipToNewest();
        motion_.skipToNewest();
        enable_subscriptions(true);
        break;
      case ImpactCommand::kSimulateImpact:
        if (acceleration_.is_active()) trigger_.force(wanted->as<u8>());
        break;
      case ImpactCommand::kSetThresholds: trigger_.set_thresholds(wanted->as<ImpactThresholds>()); break;
      default: break;
    }
  }

 private:
  void enable_subscriptions(bool on) {
    has_attitude_ = false;
    acceleration_.setEnabled(on);
    motion_.setEnabled(on);
  }

  void on_acceleration(const AccelerometerSample& entry) {
    // Without the attitude, gravity would look like an acceleration of the device.
    if (!has_attitude_) return;
    const auto result = trigger_.add_acceleration(entry);
    if (!result || std::exchange(has_triggered_, true)) return;
    QVR_LOG("[Tessel] got a trigger with path 0x%x", result->path);
    topics::impact.post(*result);
  }
  void on_motion(const DeviceMotionSample& entry) {
    has_attitude_ |= (entry.flags & kAttitudeReady) != 0;
    if (!has_attitude_) return;
    trigger_.add_motion(entry);
    if (const auto record = axes_.add(entry)) channels::impact_axes.push(*record);
  }

  // The core need not wake for each sample. However, the trigger stores at most 150 ms of each stream until it has
  // aligned both, so their samples must not arrive much later than each other.
  static constexpr u32 kMaxLatency = 40'000;  // in microseconds

  bool has_attitude_ = false;
  bool has_triggered_ = false;  // an impact was reported; others are ignored until ImpactCommand::kReset
  ImpactTrigger trigger_;
  TesselAxisEstimator axes_;
  ChannelReader<AccelerometerSample> acceleration_{channels::high_rate_accelerometer, kMaxLatency};
  ChannelReader<DeviceMotionSample> motion_{channels::device_motion, kMaxLatency};
};

constinit QVRHMXTesselTrigger impact_trigger;
}  // namespace

MOTION_MODULE(impact_trigger, impact_trigger);
