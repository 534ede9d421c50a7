// A state machine in the form of a table. Each row leads from a state to the next state when an event occurs and the
// row's guard returns true; the first matching row is used. Guards and actions are members of the owner, and receive
// the event's argument:
//
//   constexpr QVRStateMachine<Alarm, Sample>::Transition kRows[] = {
//       {kQuiet, kMoved, kAlert, &Alarm::is_strong, &Alarm::call},
//       {kAlert, kMoved, kAlert},
//   };
//   machine_.handleEvent(*this, kMoved, sample);
#pragma once
#include <span>

#include "common/types.h"

namespace motion_trace {
constexpr u8 kFirstUntracedMachineNumber = 8;  // machines with this number or a higher one are not traced
void trace_transition(u8 number, u32 event, u8 from, u8 to);
}  // namespace motion_trace

template <typename Owner, typename Argument>
class QVRStateMachine {
 public:
  using Guard = bool (Owner::*)(const Argument&) const;
  using Action = void (Owner::*)(const Argument&);
  struct Transition {
    u8 from, event, to;
    Guard guard = nullptr;    // null: always true
    Action action = nullptr;  // null: no action
  };

  constexpr explicit QVRStateMachine(std::span<const Transition> table,
                                     u8 trace = motion_trace::kFirstUntracedMachineNumber)
      : table_(table), trace_(trace) {}

  // Handles an event. The state changes before the action runs. Guards and actions must not call handleEvent().
  void handleEvent(Owner& owner, u32 event, const Argument& argument = {}) {
    for (const Transition& row : table_) {
      if (row.from != state_ || row.event != event || (row.guard && !(owner.*row.guard)(argument))) continue;
      if (trace_ < motion_trace::kFirstUntracedMachineNumber && row.to != state_)
        motion_trace::trace_transition(trace_, event, state_, row.to);
      state_ = row.to;
      if (row.action) (owner.*row.action)(argument);
      return;
    }
  }
  constexpr u8 state() const { return state_; }
  constexpr void reset(u8 state = 0) { state_ = state; }

 private:
  std::span<const Transition> table_;
  u8 state_ = 0;
  u8 trace_;
};
