#include "hub/framework/endpoints/shared_memory_endpoint.h"

#include <algorithm>

#include "hub/framework/dram/deferred_call.h"
#include "hub/framework/endpoints/table.h"
#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"

// Sets the sizes of the rings, which the host's loader can choose. The message that describes a ring limits its size to
// a few megabytes.
void SharedMemoryEndpoint::setQueueSizes(const EndpointRingSizes& sizes) {
  if (LinkEndpoint::state() != waiting_for_ready) return;
  set_sizes(sizes);
  const u64 unit = ring_size_unit();
  u64 left = decltype(LinkWord::ring_size)::mask * LinkWord::kBytesPerSizeUnit / unit * unit;
  for (u32* const size : {&config.rings.writes, &config.rings.reads, &config.rings.history}) {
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
//   kReportIsAnswerFlag         written                       written
//
// As long as stored reports do not fit into the ring, urgent reports (`is_urgent`) are stored behind them, and other
// reports are refused.
SharedMemoryEndpoint::DeliveryRoute SharedMemoryEndpoint::select_route(u32 flags) const {
  const bool keeps = flags & kKeepForHost, is_now = flags & kWriteNow;
  const bool is_urgent = flags & (kWakeHost | kReportIsAnswerFlag) || has_option(kTreatsAllReportsAsUrgent) ||
                         HMXEndpoint::state() == EndpointState::starting;
  if (is_running() && has_stored_reports_)
    return is_urgent ? DeliveryRoute::stored_for_reader : DeliveryRoute::refused;
  if (is_running() || has_option(kWritesWithoutReader) || flags & kReportIsAnswerFlag)
    return DeliveryRoute::into_ring;
  const bool is_for_history = keeps && config.rings.history;
  if (is_now) return is_for_history ? DeliveryRoute::into_history : DeliveryRoute::into_ring;
  if (has_option(kStoresUrgentReports) && is_urgent) return DeliveryRoute::stored_for_reader;
  return is_for_history ? DeliveryRoute::stored_for_history : DeliveryRoute::refused;
}

bool SharedMemoryEndpoint::enqueueReport(u32 connection, std::span<const PayloadPart> parts, u32 flags,
                                         u32 reason) {
  const LockGuard guard(lock);
  send_reports_to_reader();
  const DeliveryRoute route = select_route(flags);
  if (route == DeliveryRoute::refused) return false;
  if (route == DeliveryRoute::into_ring) return write(connection, parts, flags);

  if (route == DeliveryRoute::into_history) {
    const bool is_stored = writeHistory(connection, parts);
    ++statistics_.stored;
    statistics_.not_stored += !is_stored;
    return is_stored;
  }
  if (route == DeliveryRoute::stored_for_history)
    return store_report(ReportStore::Target::history, connection, parts, flags);
  const bool is_stored = store_report(ReportStore::Target::reader, connection, parts, flags);
  if (HMXEndpoint::state() != EndpointState::starting) wake_peer(reason);
  return is_stored;
}

bool SharedMemoryEndpoint::store_report(ReportStore::Target target, u32 connection,
                                        std::span<const PayloadPart> parts, u32 flags) {
  const bool is_stored = report_store.store({this, target, connection, flags}, parts);
  ++statistics_.stored;
  statistics_.not_stored += !is_stored;
  has_stored_reports_ |= is_stored && target == ReportStore::Target::reader;
  if (is_stored && has_option(kHasHistoryRing) && report_store.is_nearly_full())
    HMX_dram_call([](void*) { send_all_stored_reports(); }, nullptr);
  return is_stored;
}

bool SharedMemoryEndpoint::write(u32 connection, std::span<const PayloadPart> parts, u32 flags) {
  ++statistics_.written;
  if (send(parts, connection, to_ring_flags(flags)) == RingStatus::written) return true;
  ++statistics_.not_written;
  if (!std::exchange(has_logged_overflow_, true))
    HMX_os_log(kLogError, "%s: queue is full (%d:%s:%d,%#x)", "enqueueReport", static_cast<int>(kind), name,
               connection, flags);
  return false;
}

bool SharedMemoryEndpoint::writeHistory(u32 connection, std::span<const PayloadPart> parts) {
  return LinkEndpoint::send_deferred(parts, connection) == RingStatus::written;
}

bool SharedMemoryEndpoint::write_stored_report(u32 connection, std::span<const PayloadPart> parts,
                                               u32 flags) {
  // A peer with a session sleeps most of the time. Reports that cannot be sent to it are discarded, because they would
  // fill the store.
  if (has_option(kNeedsSession)) {
    if (is_open()) (void)write(connection, parts, flags);
    return true;
  }
  if (!is_open()) return false;
  const RingStatus answer = send(parts, connection, to_ring_flags(flags));
  if (answer == RingStatus::no_space) return false;
  ++statistics_.written;
  statistics_.not_written += answer != RingStatus::written;
  return true;
}

bool SharedMemoryEndpoint::write_stored_reports(ReportStore::Target target) {
  const LockGuard guard(lock);
  const bool are_taken = report_store.write_reports(*this, target);
  if (target == ReportStore::Target::history) {
    if (!are_taken)
      HMX_os_log(kLogDebug, "sendToHistorical failed; ep=%p (%s)", static_cast<const void*>(this), name);
    return are_taken;
  }
  has_stored_reports_ = !are_taken;
  if (has_stored_reports_ && is_running()) HMX_schedule_report_retry();
  return are_taken;
}

void SharedMemoryEndpoint::send_stored_reports() {
  write_stored_reports(ReportStore::Target::reader);
  write_stored_reports(ReportStore::Target::history);
}

void SharedMemoryEndpoint::send_reports_to_reader() {
  if (has_stored_reports_ && is_running()) write_stored_reports(ReportStore::Target::reader);
}

// Writes the history first, because its reports are older than those that have woken the other side.
void SharedMemoryEndpoint::replay() {
  if (!has_option(kStoresUrgentReports)) return;  // this endpoint stores no reports
  ++statistics_.replays;
  const bool is_history_complete = write_stored_reports(ReportStore::Target::history);
  write_stored_reports(ReportStore::Target::reader);
  if (is_history_complete) return;
  ++statistics_.not_replayed;
  HMX_os_log(kLogError, "%s: historical queue is full (%d:%s)", "queue_start", static_cast<int>(kind), name);
}
