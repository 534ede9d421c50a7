// Runs the motion alarms as a motion module: the host arms them, and they wake the host.
#include "hub/motion/context/motion_alarms.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/core/reports.h"

namespace {
class MotionAlarmsModule final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override {
    service_ = &service;
    records_.attach<&MotionAlarmsModule::onActivityRecord>(this, motion);
    records_.enable();
  }

  void onCommand(const MotionCommand& command) override {
    const auto* wanted = command.as<SetAlarm>();
    if (!wanted) return;
    QVR_LOG("SetAlarm clear=%d, trigger=%d, duration=%llu", wanted->clears, u32{wanted->trigger},
            u64{wanted->duration});
    if (wanted->clears)
      alarms_.clear(wanted->trigger);
    else
      alarms_.arm(wanted->trigger, wanted->duration);
  }

 private:
  void onActivityRecord(const TimedMotionState& record) {
    alarms_.update(record, [this](u32 trigger, u64 held) {
      QVR_LOG("Alarm Triggered,trigger,%d", trigger);
      const MotionAlarmReport report{
          .is_host_awake = service_->is_host_awake(), .trigger = trigger, .held = held};
      service_->wake(WakeReason::alarm);
      service_->publish(report);
    });
  }

  QVRHMXService* service_ = nullptr;
  Subscription<TimedMotionState> records_{topics::recordGroup};
  QVRMotionAlarms alarms_;
};

constinit MotionAlarmsModule alarms;
}  // namespace

MOTION_MODULE(alarms, alarms);
