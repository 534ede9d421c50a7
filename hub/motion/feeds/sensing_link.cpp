// Sends the wearer's activity and number of steps to the sensing coprocessor.
#include "common/bytes.h"
#include "hub/motion/activity/records.h"
#include "hub/motion/core/modules.h"

namespace {
struct [[gnu::packed]] ActivityMessage {
  u8 kind = 0;
  u64 time;
  u8 activity;
};
struct [[gnu::packed]] StepMessage {
  u8 kind = 1;
  u64 time;
  u32 steps;
};
static_assert(sizeof(ActivityMessage) == 10 && sizeof(StepMessage) == 13);

u8 to_sensing_activity(u32 activity) {
  constexpr u8 kUnknown = 1;
  constexpr struct {
    u32 any_of;
    u8 code;
  } kClasses[] = {{1 << 4, 3}, {1 << 6, 4}, {1 << 7, 5}, {0x7300, 6}, {0x303, 2}};
  if (!activity) return 0;
  for (const auto& each : kClasses)
    if (activity & each.any_of) return each.code;
  return activity == kLightMovement ? 8 : activity == kExercise ? 7 : kUnknown;
}

class SensingLink final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService&) override {
    sensing_ = HMX_service_find_by_name("cvl_motion");
    if (!sensing_) {
      QVR_LOG("Unable to find cvl_motion service!");
      return;
    }
    activity_.attach<&SensingLink::send_activity>(this, motion);
    steps_.attach<&SensingLink::send_steps>(this, motion);
    activity_.signal();
    steps_.signal();
  }

 private:
  void send_activity(const ActivityResult& result) {
    write(ActivityMessage{.time = result.time, .activity = to_sensing_activity(result.state.activityCode)});
  }
  void send_steps(const StepRecord& record) {
    write(StepMessage{.time = record.time, .steps = record.totalSteps});
  }
  template <typename Message>
  void write(const Message& message) {
    ignore(HMX_service_write_data(sensing_, 0, bytes_of(message), this));
  }

  ServiceRecord* sensing_ = nullptr;
  Subscription<ActivityResult> activity_{topics::activity};
  Subscription<StepRecord> steps_{topics::steps};
};

constinit SensingLink sensing_link;
}  // namespace

MOTION_MODULE(sensing_link, sensing_link);
