#include "hub/ranging/jobs/job.h"

#include <utility>

#include "common/bytes.h"
#include "hub/ranging/log.h"

BEVRhuneJob::BEVRhuneJob(const ServiceRequest& request, const JobContext& context)
    : request(request), context_(context) {
  RHUNE_DEBUG("BEVRhuneJob Init");
  context_.delegate.onJobCreated();
  if (context_.delegate.isRhuneCoexAllowed())
    coexistence_ticket_ = context_.delegate.getCoexObject().requestMitigation(
        request.ticket, request.priority, make_mitigation_request(request));
  else
    RHUNE_LOG("#uwb-bb,coex is not required on this platform");
}

BEVRhuneJob::~BEVRhuneJob() {
  publish_event(RhuneJobEvent::destroyed, 7);
  context_.scheduler.end_sessions_of(*this);
  RHUNE_DEBUG("BEVRhuneJob destructor. Tkt: %d", request.ticket);
  // If the constructor has asked the cellular baseband to avoid interference with this job, the request is released,
  // even if isRhuneCoexAllowed() returns false by now.
  if (coexistence_ticket_ != BasebandCoexState::kNoTicket)
    context_.delegate.getCoexObject().releaseMitigation(request.ticket, coexistence_ticket_);
  context_.delegate.onJobDestroyed();
}

RhuneSchedulerTask* BEVRhuneJob::ensure_task() {
  RhuneSchedulerTask* const task = context_.scheduler.find(*this);
  return task ? task : context_.scheduler.createTask(request, *this);
}

IoStatus BEVRhuneJob::run(u64 start, u32 uncertainty) {
  const IoStatus status = context_.scheduler.runTask(*ensure_task(), start, uncertainty);
  if (status == IoStatus::ok) publish_event(RhuneJobEvent::started, 0);
  return status;
}

bool BEVRhuneJob::should_keep_ranging() const {
  const RhuneSchedulerTask* const task = context_.scheduler.find(*this);
  return is_ranging_ && task && task->is_wanted();
}

bool BEVRhuneJob::begins_ranging() {
  const RhuneSchedulerTask* const task = context_.scheduler.find(*this);
  const bool may_range =
      task && task->is_wanted() && task->session != RhuneSchedulerTask::SessionState::ending;
  return may_range && !std::exchange(is_ranging_, true);
}

std::optional<u64> BEVRhuneJob::radio_time_after(u64 microseconds) {
  u64 now;
  if (!context_.delegate.b_to_a_time(RangingClock::hub, RangingClock::radio, HMX_get_time(), now)) return {};
  return now + static_cast<u64>(to_radio_ticks(static_cast<double>(microseconds)));
}

IoStatus BEVRhuneJob::stopJob() {
  RhuneSchedulerTask* const task = context_.scheduler.find(*this);
  return task ? context_.scheduler.suspendTask(*task) : IoStatus::not_found;
}

IoStatus BEVRhuneJob::handleRangeResponse(const RhunePacketRecord& response) {
  if (!response.status) return IoStatus::ok;
  const u32 id = response.id();
  RHUNE_LOG("Rsp; Ticket: %d,Ses:%d,OID:%x,Err:0x%04X", request.ticket, response.session, id,
            response.status);
  if (enables_ranging(id)) {
    RHUNE_ERROR("RngEnblRsp failed. Cleanup task. Ticket: %d", request.ticket);
    if (context_.scheduler.remove_rejected_task(response.session) != IoStatus::ok)
      RHUNE_ERROR("RngEnblRsp failed to cleanup task. Ticket: %d", request.ticket);
  }
  return IoStatus::error;
}

bool BEVRhuneJob::shouldDestructOnApSleep() const {
  const bool should = !request.outlives_host_sleep;
  RHUNE_LOG("Job tkt: %d, shouldDestructOnApSleep: [%s]. ", request.ticket, should ? "yes" : "no");
  return should;
}

IoStatus BEVRhuneJob::remove_rejected_session(u16 session, const char* message) {
  const IoStatus status = context_.scheduler.remove_rejected_task(session);
  if (status != IoStatus::ok) RHUNE_ERROR("%s. Tkt: %d", message, request.ticket);
  return status;
}

void BEVRhuneJob::report_postponed_end(u16 session) {
  if (!postponed_end_ || context_.scheduler.has_session(*this)) return;
  const RangeCompleteEvent end{.session = session, .reason = *postponed_end_};
  ignore(handleRangeComplete(RhunePacketRecord::of(bytes_of(end))));
}

IoStatus BEVRhuneJob::report_end(const RhunePacketRecord& event, const char* log_prefix) {
  const u16 reason = event.at<u16>(24);
  switch (reason) {
    case kRadioCompleted:
      RHUNE_LOG("%s ErrorSessionCompleted. Ticket %d", log_prefix, request.ticket);
      publish_event(RhuneJobEvent::ended, RhuneJobEvent::completed);
      break;
    case kRadioSyncTimeout:
      RHUNE_LOG("%s ErrorSessionSyncTimeout. Ticket %d", log_prefix, request.ticket);
      publish_event(RhuneJobEvent::ended, RhuneJobEvent::sync_timeout);
      break;
    default:
      RHUNE_LOG("%s RhuneFWErrorCode %d for ticket %d", log_prefix, reason, request.ticket);
      publish_event(RhuneJobEvent::ended, RhuneJobEvent::other);
  }
  return IoStatus::ok;
}

IoStatus BEVRhuneJob::report_standard_end(const RhunePacketRecord& event, const char* log_prefix) {
  const u16 reason = event.at<u16>(24);
  if (!is_known_radio_status(reason)) {
    RHUNE_LOG("%s unknown reason: %u", log_prefix, reason);
    return IoStatus::unknown;
  }
  const auto fail = [&](const char* what, RhuneJobEvent::Reason host_reason) {
    RHUNE_ERROR("%s %s Tkt %d", log_prefix, what, request.ticket);
    publish_event(RhuneJobEvent::ended, host_reason);
  };
  switch (reason) {
    case kRadioSyncTimeout: fail("ErrorSessionSyncTimeout.", RhuneJobEvent::sync_timeout); break;
    case kRadioSequenceExhausted: fail("ErrorSTSIndexExhausted. ", RhuneJobEvent::other); break;
    case kRadioWrongSyncWord: fail("SessionWrongSync. ", RhuneJobEvent::wrong_sync_word); break;
    case kRadioCompleted:
      RHUNE_LOG("%s SessionCompleted. Tkt %d", log_prefix, request.ticket);
      publish_event(RhuneJobEvent::ended, RhuneJobEvent::completed);
      break;
    default:
      RHUNE_ERROR("%s RhuneFWErrorCode 0x%u for ticket %d", log_prefix, reason, request.ticket);
      publish_event(RhuneJobEvent::ended, RhuneJobEvent::other);
  }
  return IoStatus::ok;
}

// Logs failed measurements. Cycles without a measurement are common, and are therefore only logged in verbose mode.
IoStatus BEVRhuneJob::check_measurement(u16 status, const char* log_prefix) const {
  const char* reason;
  switch (status) {
    case kRadioOk:
    case kRadioNoSignal: return IoStatus::ok;
    case kRadioSyncTimeout: reason = "Sync timeout."; break;
    case kRadioYielded: reason = "Yielding (Skipping cycle)"; break;
    case kRadioWrongSyncWord: reason = "Wrong sync."; break;
    default:
      RHUNE_ERROR("%sRngRslEvt error: 0x%04X. Tkt: %d", log_prefix, status, request.ticket);
      return IoStatus::error;
  }
  if (context_.delegate.isLogVerbose()) RHUNE_DEBUG("%s%s Ticket: %u", log_prefix, reason, request.ticket);
  return IoStatus::ok;
}

IoStatus BEVRhuneJob::check_stop_response(const RhunePacketRecord& response) {
  if (!response.status) return IoStatus::ok;
  report_and_log({.status = RangingStatus::job_not_stopped,
                  .has_ticket = true,
                  .ticket = request.ticket,
                  .has_code = true,
                  .code = response.status});
  return IoStatus::error;
}

void BEVRhuneJob::publish_event(RhuneJobEvent::Event event, u8 reason) {
  const RhuneJobEvent record{.ticket = request.ticket, .event = event, .reason = reason};
  missed_event_.reset();
  if (event == RhuneJobEvent::ended) postponed_end_.reset();
  if (!context_.delegate.is_host_awake()) missed_event_ = record;
  publish(HostReportKind::job_event, record);
}
void BEVRhuneJob::resend_missed_event() {
  if (missed_event_) publish(HostReportKind::job_event, *missed_event_);
  missed_event_.reset();
}

void BEVRhuneJob::forward(RangeMeasurement measurement) {
  measurement.ticket = request.ticket;
  context_.delegate.publishReport(measurement.time,
                                  RhuneHostReport::of(HostReportKind::measurement, measurement));
}

IoStatus BEVRhuneJob::forward_ranging_block(bool is_responder, const RhunePacketRecord& event, u64 size) {
  constexpr u32 kSessionType = 24, kTime = 32;
  if (event.at<u8>(kSessionType) != request.session_type) return IoStatus::error;
  const u64 time = context_.delegate.to_hub_time(event.at<u64>(kTime));
  const struct [[gnu::packed]] {
    u8 is_responder;
    u16 ticket;
    u32 session_type;
    u16 size;
  } head{is_responder, request.ticket, request.session_type, static_cast<u16>(size)};
  context_.delegate.publishReport(time, RhuneHostReport::of(HostReportKind::block_complete, head, event));
  return IoStatus::ok;
}
