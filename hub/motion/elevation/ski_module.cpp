// Runs the ski tracker as a motion module: the host starts it, and its findings wake the host.
#include "hub/motion/activity/records.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/core/reports.h"
#include "hub/motion/elevation/protocol.h"
#include "hub/motion/elevation/ski_tracker.h"

namespace {
class SkiModule final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override {
    service_ = &service;
    elevation_.attach();
    steps_.attach<&SkiModule::on_steps>(this, motion);
  }
  void onCommand(const MotionCommand& command) override {
    const auto* wanted = command.as<TrackSkier>();
    if (!wanted) return;
    tracker_.command(wanted->wish);
    enable_subscriptions(tracker_.is_on());
  }

 private:
  void enable_subscriptions(bool on) {
    elevation_.setEnabled(on);  // this also requests the elevation to be computed
    steps_.setEnabled(on);
  }
  void on_steps(const StepRecord&) {
    const auto finding = tracker_.update(elevation_.latest(), HMX_get_time());
    if (!finding) return;
    enable_subscriptions(false);
    service_->publish(ShortReport{ShortReport::kSki, finding});
    service_->wake(WakeReason::ski);
  }

  QVRHMXService* service_ = nullptr;
  QVRSkiElevationRateTracker tracker_;
  Subscription<ElevationRecord> elevation_{topics::elevation};
  Subscription<StepRecord> steps_{topics::steps};
};

constinit SkiModule ski_tracker;
}  // namespace

MOTION_MODULE(ski_tracker, ski_tracker);
