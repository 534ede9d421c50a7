#include "sense/platform/interfaces/state_report.h"

#include <algorithm>
#include <utility>

#include "kernel/scheduler/lock.h"

namespace {
StateReport* pending;
_ksq_lock lock;  // protects the list that begins with `pending`: reports that could not be sent yet
}  // namespace

bool StateReport::send(const void* report, u32 length, u32 flags) {
  const LockGuard guard(lock);
  length_ = std::min(length, static_cast<u32>(stored().size()));
  flags_ = flags;
  std::memcpy(stored().data(), report, length_);
  if (is_pending_) return false;
  if (try_send()) return true;
  is_pending_ = true;
  next_ = std::exchange(pending, this);
  return false;
}

void StateReport::send_pending() {
  const LockGuard guard(lock);
  while (pending && pending->try_send()) {
    pending->is_pending_ = false;
    pending = pending->next_;
  }
}
