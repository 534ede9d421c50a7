#include "hub/framework/endpoints/shared_memory_endpoint.h"

#include <algorithm>

#include "hub/framework/dram/deferred_call.h"
#include "hub/framework/endpoints/table.h"
#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"

// Sets the sizes of the rings, which the host's loader can choose. The message that describes a ring limits its size to
// a few megabytes.
void SharedMemoryEndpoint::setQueueSizes(const EndpointSizes& sizes) {
  if (LinkEndpoint::state() != waits_for_ready) return;
  set_sizes(sizes);
  const u64 unit = ring_unit();
  u64 left = decltype(LinkWord::ring_size)::mask * LinkWord::kUnit / unit * unit;
  for (u32* const size : {&config.rings.writes, &config.rings.reads, &config.rings.kept}) {
    const u64 wanted = std::min(round_up(u64{*size}, unit), left);
    left -= wanted;
    *size = static_cast<u32>(wanted);
  }
}

// Returns what happens to a report, depending on its flags. Written reports are in a ring; stored reports wait in this
// image (`report_store`) until they can be written. The history is an additional ring, which is read later.
//
//                               while the other side reads    while it does not
//   no flag                     written                       refused
//   kWakeHost                   written                       stored, and the other side is woken
//   kKeepForHost                written                       stored for the history, if there is one
//   kWriteNow                   written                       written
//   kWriteNow | kKeepForHost    written                       written, to the history if there is one
//   kAnswer                     written                       written
//
// As long as stored reports do not fit into the ring, urgent reports (`is_urgent`) are stored behind them, and other
// reports are refused.
SharedMemoryEndpoint::Way SharedMemoryEndpoint::select_route(u32 flags) const {
  const bool keeps = flags & kKeepForHost, is_now = flags & kWriteNow;
  const bool is_urgent =
      flags & (kWakeHost | kAnswer) || has(kWakesForAll) || HMXEndpoint::state() == EndpointState::starting;
  if (is_running() && has_kept_) return is_urgent ? Way::kept_for_reader : Way::nowhere;
  if (is_running() || has(kAlwaysWrites) || flags & kAnswer) return Way::out;
  const bool is_for_history = keeps && config.rings.kept;
  if (is_now) return is_for_history ? Way::into_history : Way::out;
  if (has(kKeepsReports) && is_urgent) return Way::kept_for_reader;
  return is_for_history ? Way::kept_for_history : Way::nowhere;
}

bool SharedMemoryEndpoint::enqueueReport(u32 connection, std::span<const RingPart> parts, u32 flags,
                                         u32 reason) {
  const LockGuard guard(lock);
  serve_reader();
  const Way way = select_route(flags);
  if (way == Way::nowhere) return false;
  if (way == Way::out) return write(connection, parts, flags);

  if (way == Way::into_history) {
    const bool is_kept = writeHistory(connection, parts);
    ++statistics_.kept;
    statistics_.not_kept += !is_kept;
    return is_kept;
  }
  if (way == Way::kept_for_history) return keep(ReportStore::Goal::history, connection, parts, flags);
  const bool is_kept = keep(ReportStore::Goal::reader, connection, parts, flags);
  if (HMXEndpoint::state() != EndpointState::starting) kick(reason);
  return is_kept;
}

bool SharedMemoryEndpoint::keep(ReportStore::Goal goal, u32 connection, std::span<const RingPart> parts,
                                u32 flags) {
  const bool is_kept = report_store.keep({this, goal, connection, flags}, parts);
  ++statistics_.kept;
  statistics_.not_kept += !is_kept;
  has_kept_ |= is_kept && goal == ReportStore::Goal::reader;
  if (is_kept && has(kHasHistory) && report_store.is_nearly_full())
    HMX_dram_call(
        [](void*) {
          for (HMXEndpoint* const endpoint : all_endpoints()) endpoint->send_stored_reports();
        },
        nullptr);
  return is_kept;
}

bool SharedMemoryEndpoint::write(u32 connection, std::span<const RingPart> parts, u32 flags) {
  ++statistics_.written;
  if (send(parts, connection, ring_flags(flags)) == RingStatus::written) return true;
  ++statistics_.not_written;
  if (!std::exchange(has_told_of_overflow_, true))
    HMX_os_log(kLogError, "%s: queue is full (%d:%s:%d,%#x)", "enqueueReport", static_cast<int>(kind), name,
               connection, flags);
  return false;
}

bool SharedMemoryEndpoint::writeHistory(u32 connection, std::span<const RingPart> parts) {
  return LinkEndpoint::keep(parts, connection) == RingStatus::written;
}

bool SharedMemoryEndpoint::write_kept(u32 connection, std::span<const RingPart> parts, u32 flags) {
  // A peer with a session sleeps most of the time. Reports that cannot be sent to it are discarded, because they would
  // fill the store.
  if (has(kNeedsSession)) {
    if (is_open()) (void)write(connection, parts, flags);
    return true;
  }
  if (!is_open()) return false;
  const RingStatus answer = send(parts, connection, ring_flags(flags));
  if (answer == RingStatus::no_space) return false;
  ++statistics_.written;
  statistics_.not_written += answer != RingStatus::written;
  return true;
}

bool SharedMemoryEndpoint::offer(ReportStore::Goal goal) {
  const LockGuard guard(lock);
  const bool are_taken = report_store.offer(*this, goal);
  if (goal == ReportStore::Goal::history) {
    if (!are_taken)
      HMX_os_log(kLogDebug, "sendToHistorical failed; ep=%p (%s)", static_cast<const void*>(this), name);
    return are_taken;
  }
  has_kept_ = !are_taken;
  if (has_kept_ && is_running()) HMX_endpoints_serve_readers_later();
  return are_taken;
}

void SharedMemoryEndpoint::send_stored_reports() {
  offer(ReportStore::Goal::reader);
  offer(ReportStore::Goal::history);
}

void SharedMemoryEndpoint::serve_reader() {
  if (has_kept_ && is_running()) offer(ReportStore::Goal::reader);
}

void SharedMemoryEndpoint::replay() {
  ++statistics_.replays;
  offer(ReportStore::Goal::reader);
  if (offer(ReportStore::Goal::history)) return;
  ++statistics_.not_replayed;
  HMX_os_log(kLogError, "%s: historical queue is full (%d:%s)", "queue_start", static_cast<int>(kind), name);
}
