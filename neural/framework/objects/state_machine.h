// A machine that is a table: what may happen in each state, what is done then, and which state follows.
//
//   constexpr Transition<Door> kDoor[] = {{kOpen, kPush, kShut, &Door::slam}, {kShut, kPull, kOpen}};
//
// Events come from its owner's thread alone.
#pragma once
#include <span>

#include "neural/framework/objects/object.h"

template <typename Owner>
struct Transition {
  u32 state, event, next;
  bool (Owner::*action)() = nullptr;  // false: it failed, and the state remains
};

enum class Outcome : u32 { kDone = 0, kNotAllowed = 1, kActionFailed = 3 };

template <typename Owner>
class StateMachine : public CObject {
 public:
  template <std::size_t size>
  StateMachine(const char* name, Owner& owner, const Transition<Owner> (&table)[size], u32 initial)
      : CObject(name, &owner), owner_(owner), table_(table), state_(initial) {}

  Outcome post(u32 event) {
    for (const auto& transition : table_) {
      if (transition.state != state_ || transition.event != event) continue;
      if (transition.action && !(owner_.*transition.action)()) return Outcome::kActionFailed;
      state_ = transition.next;
      return Outcome::kDone;
    }
    return Outcome::kNotAllowed;
  }

 private:
  Owner& owner_;
  const std::span<const Transition<Owner>> table_;
  u32 state_;
};
