// Something that is on while at least one user needs it. Its hardware is only touched for the first and after the last; if
// that fails, nothing has changed.
#pragma once
#include "common/io_status.h"

class UseCount {
 public:
  constexpr UseCount() = default;
  constexpr explicit UseCount(u32 users) : users_(users) {}

  template <typename Switch>
  IoStatus modifyRefCount(bool on, Switch switch_hardware) {
    if (on ? users_ == ~0u : !users_) return on ? IoStatus::overrun : IoStatus::underrun;
    const bool changes = users_ == !on;
    if (changes)
      if (const IoStatus status = switch_hardware(on); status != IoStatus::ok) return status;
    users_ += on ? 1 : -1;
    return IoStatus::ok;
  }

  operator bool() const { return users_; }

 private:
  u32 users_ = 0;
};

// One of the users. What did not go off for it last time is still on, and is not counted twice.
class Use {
 public:
  template <typename Switch>
  IoStatus enable(bool on, Switch enable_shared) {
    if (on == is_on_) return IoStatus::ok;
    const IoStatus status = enable_shared(on);
    if (status == IoStatus::ok) is_on_ = on;
    return status;
  }

 private:
  bool is_on_ = false;
};
