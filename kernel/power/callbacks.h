// Functions that are notified of power changes, in the order of their registration.
#pragma once
#include "kernel/power/power.h"

struct PowerCallback {
  KSQ_power_callback function = nullptr;
  void* context = nullptr;

  void call(const KSQ_power_change& change) const {
    if (function) function(context, change);
  }
};

class PowerCallbacks {
 public:
  bool add(const PowerCallback& callback);  // returns false if there is no memory
  bool remove(KSQ_power_callback function);
  bool is_empty() const { return count_ == 0; }

  // Calls the functions in order, starting at position `first`, for a change to a higher state.
  void notify_power_up(const KSQ_power_change& change, u32 first = 0) const {
    for (u32 i = first; i < count_; ++i) entries_[i].call(change);
  }

  // Calls the functions in reverse order, for a change to a lower state, as long as `may_continue` returns true.
  // Returns the position from which notify_power_up() must start to call the same functions again.
  template <typename Condition>
  u32 notify_power_down(const KSQ_power_change& change, Condition may_continue) const {
    u32 last = count_;
    while (last && may_continue()) entries_[--last].call(change);
    return last;
  }

 private:
  static constexpr u32 kCapacityIncrement = 10;

  // May be reallocated when a callback registers another one, so pointers to entries must not be kept.
  PowerCallback* entries_ = nullptr;
  u32 count_ = 0, capacity_ = 0;
};
