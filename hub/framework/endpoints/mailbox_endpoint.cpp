#include "hub/framework/endpoints/mailbox_endpoint.h"

#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"
#include "hub/framework/run_loops/endpoint_source.h"
#include "kernel/assert.h"

void MailboxSharedMemoryEndpoint::init(RunLoop& run_loop) {
  if (session_) session_->open(*this, run_loop);
  HMXEndpoint::init(run_loop);
}

void MailboxSharedMemoryEndpoint::start(RunLoop& run_loop) {
  if (LinkEndpoint::handle()) return begin();
  const _ksq_endpoint_handle handle = find_handle();
  wait_for_endpoint(handle);
  KSQ_require(attach(handle, run_loop));
}

// Notifies the other side and sends it the reason. `reason` can also be the flags of a report, which contain the reason
// in bits 16 to 31 (kWakeHost).
void MailboxSharedMemoryEndpoint::notifyPeer(u32 reason) {
  const u32 reason_of_report = reason >> 16;
  send_word(link_word(kLinkNotifyClient, reason_of_report ? reason_of_report : reason));
}

void MailboxSharedMemoryEndpoint::wake_peer(u32 reason) {
  if (HMXEndpoint::state() != EndpointState::stopped) return;
  notifyPeer(reason);
  set_state(EndpointState::starting);
}

bool MailboxSharedMemoryEndpoint::enqueueReport(u32 connection, std::span<const PayloadPart> parts, u32 flags,
                                                u32 reason) {
  if (!has_option(kNeedsSession))
    return SharedMemoryEndpoint::enqueueReport(connection, parts, flags, reason);
  const LockGuard guard(lock);
  if (!store_report(ReportStore::Target::reader, connection, parts, flags | kNotifyNow)) return false;
  session_->scheduleFlush();
  return true;
}

void MailboxSharedMemoryEndpoint::wake_for_stored_reports() {
  const LockGuard guard(lock);
  if (has_stored_reports() && !session_) wake_peer(0);
}

void MailboxSharedMemoryEndpoint::handle_word(LinkWord word) {
  if (!receive(word))
    HMX_os_log(kLogDebug, "unexpected: msg=%016llx", static_cast<unsigned long long>(word.word));
}

void MailboxSharedMemoryEndpoint::send_word(LinkWord word) {
  if (session_)
    session_->send(word);
  else
    sendRaw(word);
}
void MailboxSharedMemoryEndpoint::read_ring() {
  if (session_)
    session_->serviceReceiveQueue();
  else
    read_ring_now();
}

LinkMemory MailboxSharedMemoryEndpoint::owner_ring_memory(u64 size) {
  if (memory_ && !part_.address) part_ = memory_->allocate(size);
  return part_;
}

// Reports that were stored while the link was stopped are sent when it starts. Reports that are published during the
// start are stored, too, and sent when the link is running. If reports are still stored when the link has stopped, the
// other side is woken, so that it starts the link again and receives them.
//
// Before the link stops, the other side is notified of all reports in the ring. Otherwise, a later notification could
// wake it, or it would read these reports after the newer ones that are stored during its sleep.
void MailboxSharedMemoryEndpoint::on_activity_changed(LinkActivity activity) {
  switch (activity) {
    case LinkActivity::starting: set_state(EndpointState::starting); return replay();
    case LinkActivity::running: return set_state(EndpointState::running, [this] { send_stored_reports(); });
    case LinkActivity::stopping: return set_state(EndpointState::stopping, [this] { flush(); });
    case LinkActivity::quiescing: return set_state(EndpointState::quiescing, [this] { flush(); });
    case LinkActivity::quiesced: return set_state(EndpointState::quiesced);
    case LinkActivity::shutting_down:
    case LinkActivity::shut_down: return set_state(EndpointState::stopped);
    case LinkActivity::stopped: set_state(EndpointState::stopped); return wake_for_stored_reports();
  }
}
