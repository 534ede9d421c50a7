#include "sense/platform/interfaces/state_report.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "kernel/scheduler/lock.h"

namespace {
_ksq_lock lock;                     // protects the list that begins with `pending`
std::atomic<StateReport*> pending;  // the reports that could not be sent yet
std::atomic<u32> send_pending_calls;
}  // namespace

// The lock is only needed if there is no room: the thread that sends the data to the host runs as soon as it has a report,
// and calls send_pending().
bool StateReport::send(const void* report, u32 length, u32 flags) {
  const u32 calls = send_pending_calls;
  if (!is_pending_ && comm_iface_send(interface_, report, length, flags) == 0) return true;

  const LockGuard guard(lock);
  length_ = std::min(length, static_cast<u32>(stored_report().size()));
  flags_ = flags;
  std::memcpy(stored_report().data(), report, length_);
  if (is_pending_) return false;
  is_pending_ = true;
  next_ = pending.exchange(this);
  // If the host has read the waiting data since the attempt, nobody else would send the report.
  if (send_pending_calls != calls) send_pending_reports();
  return !is_pending_;
}

void StateReport::send_pending() {
  ++send_pending_calls;
  if (!pending) return;
  const LockGuard guard(lock);
  send_pending_reports();
}

void StateReport::send_pending_reports() {
  for (StateReport* first; (first = pending) && first->try_send(); pending = first->next_)
    first->is_pending_ = false;
}
