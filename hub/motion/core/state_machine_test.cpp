#include "hub/motion/core/state_machine.h"

#include <gtest/gtest.h>

#include <vector>

namespace {
struct Traced {
  u8 number;
  u32 event;
  u8 from, to;
  bool operator==(const Traced&) const = default;
};
std::vector<Traced> traced;

struct Door {
  enum State : u8 { kShut, kOpen };
  enum Event : u8 { kPush, kKnock };

  bool is_weak(const int& force) const { return force < 10; }
  void ring(const int&) { state_of_last_ring = machine.state(); }

  using Machine = QVRStateMachine<Door, int>;
  static constexpr Machine::Transition kRows[] = {
      {kShut, kPush, kShut, &Door::is_weak, &Door::ring},
      {kShut, kPush, kOpen, nullptr, &Door::ring},
      {kOpen, kKnock, kShut, &Door::is_weak},
  };
  Machine machine{kRows, 3};
  int state_of_last_ring = -1;
};

TEST(StateMachine, UsesTheFirstMatchingRow) {
  const struct {
    u32 event;
    int force, state, ring;
  } cases[] = {{Door::kKnock, 1, Door::kShut, -1},          {Door::kPush, 1, Door::kShut, Door::kShut},
               {Door::kPush, 20, Door::kOpen, Door::kOpen}, {Door::kKnock, 20, Door::kOpen, Door::kOpen},
               {256, 20, Door::kOpen, Door::kOpen},         {Door::kKnock, 2, Door::kShut, Door::kOpen}};
  Door door;
  for (const auto [event, force, state, ring] : cases) {
    door.machine.handleEvent(door, event, force);
    EXPECT_EQ(door.machine.state(), state);
    EXPECT_EQ(door.state_of_last_ring, ring);
  }
  EXPECT_EQ(traced, (std::vector<Traced>{{3, Door::kPush, 0, 1}, {3, Door::kKnock, 1, 0}}));
}
}  // namespace

void motion_trace::trace_transition(u8 number, u32 event, u8 from, u8 to) {
  traced.push_back({number, event, from, to});
}
