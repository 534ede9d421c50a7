#include "hub/sensors/inertial/bmi284tc/merging_state_machine.h"

#include <gtest/gtest.h>

#include "hub/native/framework.h"

namespace {
enum State : u32 { kIdle, kPrepare, kWait, kCommit };

// A procedure with 5 ms of preparation and 10 ms of execution.
struct Procedure {
  void enter_state(u32 state) {
    switch (state) {
      case kPrepare: return machine.request(kWait, 5'000);
      case kWait: return machine.request(kCommit);
      case kCommit: done.push_back(machine.target_state()); return machine.request(kIdle, 10'000);
      default: return;
    }
  }

  SFMergingStateMachine machine{{.idle = kIdle, .start = kPrepare, .committing = kCommit}};
  std::vector<u32> done;
};

TEST(MergingStateMachine, ExecutesTheLatestRequest) {
  native_start_services();
  static Procedure procedure;
  procedure.machine.init<&Procedure::enter_state>(&procedure, HMX_main_runloop);
  const auto set_target_state = [](u32 value) {
    HMX_main_runloop.call([value] { procedure.machine.set_target_state(value); });
  };
  using Done = std::vector<u32>;

  set_target_state(1);
  native_run_for(2'000);
  set_target_state(2);
  native_run_for(5'000);
  EXPECT_EQ(procedure.done, Done({2}));
  set_target_state(3);
  set_target_state(4);
  EXPECT_EQ(procedure.done, Done({2}));
  native_run_for(30'000);
  EXPECT_EQ(procedure.done, Done({2, 4}));
  set_target_state(5);
  native_run_for(7'000);
  EXPECT_EQ(procedure.done, Done({2, 4, 5}));
}
}  // namespace
