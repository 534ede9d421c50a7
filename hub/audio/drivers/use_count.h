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
