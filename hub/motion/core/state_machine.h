// Decisions as tables: from a state, an event leads to the next state, if the row's guard agrees; the first row that fits
// counts. What the event carries is given to guard and action, and so is the owner, whose members they are:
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
constexpr u8 kOff = 8;  // a number from here on: the transitions are not traced
void transition(u8 number, u32 event, u8 from, u8 to);
}  // namespace motion_trace

template <typename Owner, typename Argument>
class QVRStateMachine {
 public:
  using Guard = bool (Owner::*)(const Argument&) const;
  using Action = void (Owner::*)(const Argument&);
  struct Transition {
    u8 from, event, to;
    Guard guard = nullptr;    // always
    Action action = nullptr;  // nothing else happens
  };

  constexpr explicit QVRStateMachine(std::span<const Transition> table, u8 trace = motion_trace::kOff)
      : table_(table), trace_(trace) {}

  // The action sees the new state. Neither of both may have another event handled.
  void handleEvent(Owner& owner, u32 event, const Argument& argument = {}) {
    for (const Transition& row : table_) {
      if (row.from != state_ || row.event != event || (row.guard && !(owner.*row.guard)(argument))) continue;
      if (trace_ < motion_trace::kOff && row.to != state_)
        motion_trace::transition(trace_, event, state_, row.to);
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
