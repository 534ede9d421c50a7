// Functions that are told of power changes, in the order in which they were added.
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
  bool add(const PowerCallback& callback);  // false: no memory
  bool remove(KSQ_power_callback function);
  bool is_empty() const { return count_ == 0; }

  // A state that keeps more alive is entered in order, from the callback number `first` on.
  void go_up(const KSQ_power_change& change, u32 first = 0) const {
    for (u32 i = first; i < count_; ++i) entries_[i].call(change);
  }

  // One that keeps less is entered in reverse order, as long as `goes_on` holds. The number of the callback called last.
  template <typename Condition>
  u32 go_down(const KSQ_power_change& change, Condition goes_on) const {
    u32 last = count_;
    while (last && goes_on()) entries_[--last].call(change);
    return last;
  }

 private:
  static constexpr u32 kGrowth = 10;

  PowerCallback* entries_ = nullptr;  // a callback may add others, so nobody keeps a pointer into it
  u32 count_ = 0, capacity_ = 0;
};
