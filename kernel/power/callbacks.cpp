#include "kernel/power/callbacks.h"

#include <cstdlib>

bool PowerCallbacks::add(const PowerCallback& callback) {
  if (count_ == capacity_) {
    void* const larger = std::realloc(entries_, (capacity_ + kCapacityIncrement) * sizeof(PowerCallback));
    if (!larger) return false;
    entries_ = static_cast<PowerCallback*>(larger);
    capacity_ += kCapacityIncrement;
  }
  entries_[count_++] = callback;
  return true;
}

// Removes a callback. The other callbacks keep their positions, since notify_power_up() or notify_power_down() may
// be running.
bool PowerCallbacks::remove(KSQ_power_callback function) {
  for (u32 i = 0; i < count_; ++i) {
    if (entries_[i].function != function) continue;
    entries_[i] = {};
    while (count_ && !entries_[count_ - 1].function) --count_;
    return true;
  }
  return false;
}
