#include "hub/framework/endpoints/shared_memory_endpoint.h"

#include "hub/framework/dram/deferred_call.h"
#include "hub/framework/log.h"

void SharedMemoryEndpoint::setQueueSizes(const EndpointSizes& sizes) {
  if (LinkEndpoint::state() == waits_for_greeting) set_sizes(sizes);
}

// What becomes of a report, by what its sender wants:
//
//                               while the other side reads    while it does not
//   nothing                     written                       refused
//   kWakeHost                   written                       kept, and the other side is woken
//   kKeepForHost                written                       kept for the history, if there is one
//   kWriteNow                   written                       written; with kKeepForHost into the history, if there is one
SharedMemoryEndpoint::Way SharedMemoryEndpoint::way_of(u32 flags) const {
  const bool keeps = flags & kKeepForHost, is_now = flags & kWriteNow;
  if (is_running() || has(kAlwaysWrites)) return Way::out;
  if (is_now) return keeps && has(kHasHistory) ? Way::into_history : Way::out;
  const bool is_urgent =
      flags & kWakeHost || has(kWakesForAll) || HMXEndpoint::state() == EndpointState::starting;
  if (has(kKeepsReports) && is_urgent) return Way::kept_for_reader;
  return keeps && has(kHasHistory) ? Way::kept_for_history : Way::nowhere;
}

bool SharedMemoryEndpoint::enqueueReport(u32 connection, std::span<const RingPart> parts, u32 flags,
                                         u32 reason) {
  const LockGuard guard(lock);
  const Way way = way_of(flags);
  if (way == Way::nowhere) return false;
  if (way == Way::out) return write(connection, parts, flags);

  if (way == Way::into_history) {
    ++statistics_.kept;
    return writeHistory(connection, parts) || (++statistics_.not_kept, false);
  }
  if (way == Way::kept_for_history) return keep(ReportStore::Goal::history, connection, parts, flags, reason);
  const bool is_kept = keep(ReportStore::Goal::reader, connection, parts, flags, reason);
  if (HMXEndpoint::state() != EndpointState::starting) kick(reason);
  return is_kept;
}

bool SharedMemoryEndpoint::keep(ReportStore::Goal goal, u32 connection, std::span<const RingPart> parts,
                                u32 flags, u32 reason) {
  const bool is_kept = report_store.keep({this, goal, connection, flags, reason}, parts);
  ++statistics_.kept;
  statistics_.not_kept += !is_kept;
  if (has(kHasHistory) && report_store.is_nearly_full())
    HMX_dram_call([](void*) { report_store.replay(nullptr); }, nullptr);
  return is_kept;
}

bool SharedMemoryEndpoint::write(u32 connection, std::span<const RingPart> parts, u32 flags) {
  ++statistics_.written;
  if (send(parts, connection, flags & kRingNow ? u32{kRingAtOnce} : 0) == RingAnswer::written) return true;
  ++statistics_.not_written;
  if (!std::exchange(has_told_of_overflow_, true))
    HMX_log(kLogError, "%s: queue is full (%d:%s:%d,%#x)", "enqueueReport", static_cast<int>(kind), name,
            connection, flags);
  return false;
}

bool SharedMemoryEndpoint::writeHistory(u32 connection, std::span<const RingPart> parts) {
  return LinkEndpoint::keep(parts, connection) == RingAnswer::written;
}

void SharedMemoryEndpoint::replay() {
  ++statistics_.replays;
  if (report_store.replay(this)) return;
  ++statistics_.not_replayed;
  HMX_log(kLogError, "%s: historical queue is full (%d:%s)", "queue_start", static_cast<int>(kind), name);
}
