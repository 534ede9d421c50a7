// Copies results of the activity classification to further topics, and thereby keeps the classification running all the
// time.
#include "hub/motion/activity/records.h"
#include "hub/motion/core/modules.h"

namespace {
template <typename Value>
class TopicRelay final : public QVRMotionModule {
 public:
  constexpr TopicRelay(Topic<Value>& from, Topic<Value>& to) : results_(from), to_(to) {}

  void onSystemReady(RunLoop& motion, QVRHMXService&) override {
    results_.template attach<&TopicRelay::forward>(this, motion);
    results_.signal();
  }

 private:
  void forward(const Value& result) { to_.post(result); }

  Subscription<Value> results_;
  Topic<Value>& to_;
};

constinit TopicRelay<StepRecord> steps(topics::stepGroup, topics::steps);
constinit TopicRelay<ActivityResult> activity(topics::stateGroup, topics::activity);
}  // namespace

MOTION_MODULE(step_relay, steps);
MOTION_MODULE(activity_relay, activity);
