// Runs the stand reminder as a motion module: provides its inputs, and sends its alarms to the host.
#include "common/durations.h"
#include "hub/motion/activity/records.h"
#include "hub/motion/context/sedentary_alarm.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/core/reports.h"

namespace {
class SedentaryModule final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override {
    service_ = &service;
    activity_.attach<&SedentaryModule::on_activity>(this, motion);
    steps_.attach<&SedentaryModule::on_steps>(this, motion);
  }

  void onCommand(const MotionCommand& command) override {
    if (const auto* wanted = command.as<SedentaryAlarmParams>()) {
      QVR_LOG("SedentaryAlarmParams");
      if (wanted->period)
        alarm_.start(*wanted, HMX_get_time() / kSecond);
      else
        alarm_.stop();
      activity_.setEnabled(wanted->period);
      steps_.setEnabled(wanted->period);
    } else if (const auto* session = command.as<ActivitySession>()) {
      alarm_.workout = static_cast<u8>(session->activity);
    } else if (const auto* user = command.as<UserProfile>()) {
      alarm_.in_wheelchair = user->in_wheelchair;
    }
  }

 private:
  void on_activity(const ActivityResult& result) {
    if (result.has_forearm != 1) return;
    alarm_.is_standing = alarm_.workout || result.posture || result.state.activityCode == kCycling;
  }

  void on_steps(const StepRecord& steps) {
    if (const auto alarm = alarm_.update(steps.totalSteps, HMX_get_time() / kSecond)) report(*alarm);
  }

  void report(const QVRSedentaryAlarmRecord& alarm) {
    const SedentaryReport report{.time_to_period_start = static_cast<s16>(alarm.time_to_period_start),
                                 .type = static_cast<u8>(alarm.type),
                                 .wakes = alarm.wakes};
    service_->publish(report, kKeepForHost, alarm.now * kSecond);
    if (alarm.wakes) service_->wake(WakeReason::sedentary_alarm);
    QVR_LOG("sedentaryAlarm %u %u %u", static_cast<u16>(report.time_to_period_start), report.type,
            report.wakes);
  }

  QVRHMXService* service_ = nullptr;
  Subscription<ActivityResult> activity_{topics::activity};
  Subscription<StepRecord> steps_{topics::steps};
  QVRSedentaryAlarm alarm_;
};

constinit SedentaryModule sedentary;
}  // namespace

MOTION_MODULE(sedentary_alarm, sedentary);
