#include "sense/platform/interfaces/state_report.h"

#include <algorithm>
#include <utility>

#include "kernel/scheduler/lock.h"

namespace {
StateReport* owed;
_ksq_lock lock;  // protects the list that begins with `owed`: reports that could not be sent yet
}  // namespace

bool StateReport::send(const void* report, u32 length, u32 flags) {
  const LockGuard guard(lock);
  length_ = std::min<u32>(length, sizeof report_);
  flags_ = flags;
  std::memcpy(report_, report, length_);
  if (is_owed_) return false;
  if (try_send()) return true;
  is_owed_ = true;
  next_ = std::exchange(owed, this);
  return false;
}

void StateReport::send_pending() {
  const LockGuard guard(lock);
  while (owed && owed->try_send()) {
    owed->is_owed_ = false;
    owed = owed->next_;
  }
}
