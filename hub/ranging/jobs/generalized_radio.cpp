// The part of BEVGeneralizedRangingJob that handles the radio's messages.
#include "hub/ranging/jobs/generalized.h"
#include "hub/ranging/log.h"

IoStatus BEVGeneralizedRangingJob::handleRangeResponse(const RhunePacketRecord& response) {
  const u32 id = response.id();
  switch (id) {
    case kEnableGeneralizedRanging:
    case kEnableGeneralizedNDRanging:
      if (!response.status) {
        RHUNE_LOG("[GR] RngEnbl success. State=Running. Tkt: %d", request.ticket);
        state_ = State::running;
        return IoStatus::ok;
      }
      return handle_rejected_start(response);
    case kRadioSessionData:
      if (response.status)
        RHUNE_ERROR("[GR] update app pld failed. Err: 0x%04X. Tkt: %d", response.status, request.ticket);
      return IoStatus::ok;
    case kUpdateGeneralizedSession: handle_update_response(response); return IoStatus::ok;
    case kRadioSubrate: return handle_subrate_response(response);
    case kDisableRanging:
      if (state_ != State::stopping)
        RHUNE_ERROR("[GR] RngDsbl wrong state [%s]. Tkt: %d", state_name(), request.ticket);
      if (!response.status) {
        end_session();
        return IoStatus::ok;
      }
      if (state_ != State::stopping) return IoStatus::ok;
      RHUNE_ERROR("[GR] RngDsbl failed with %x. Tkt: %d", response.status, request.ticket);
      end_session();  // it may have ended by itself before; otherwise, the scheduler repeats the command
      return IoStatus::error;
    default: return IoStatus::error;
  }
}

IoStatus BEVGeneralizedRangingJob::handle_rejected_start(const RhunePacketRecord& response) {
  const bool comes_again = response.status == kRadioTooLate || response.status == kRadioBusy;
  if (comes_again)
    RHUNE_ERROR("[GR] RngEnbl failed with %x. Scheduling restart. Tkt: %d", response.status, request.ticket);
  else
    RHUNE_ERROR("[GR] RngEnbl failed. Err: 0x%X Tkt: %d", response.status, request.ticket);
  ignore(remove_rejected_session(response.session, "[GR] Failed to cleanup task"));
  return comes_again ? scheduleRestart("RngRsp") : IoStatus::error;
}

IoStatus BEVGeneralizedRangingJob::handleRangeResult(const RangeMeasurement& measurement) {
  const u8 session_type = measurement.radio.data[0];
  if (session_type != kGeneralizedSession && session_type != kGeneralizedNDSession) {
    RHUNE_ERROR("GR meas w/ bad ses type %d. Tkt: %d", session_type, request.ticket);
    return IoStatus::error;
  }
  const u16 status = measurement.radio.status;
  if (status == kRadioOk && begins_ranging()) {
    RHUNE_LOG("[GR] Did start ranging. Tkt: %d", request.ticket);
    restore_subrate();
    publish_event(RhuneJobEvent::ranging, 1);
  }
  forward(measurement);
  return check_measurement(status, "");
}

IoStatus BEVGeneralizedRangingJob::handleRangeComplete(const RhunePacketRecord& event) {
  const u16 reason = event.at<u16>(24);
  RHUNE_LOG("[GR] RngCmpltEvt. Ses: %d Reason: %04X Tkt: %d", event.session, reason, request.ticket);
  const bool is_wanted = state_ == State::running;
  const bool has_completed = reason == kRadioStopped || reason == kRadioCompleted;
  end_session();
  switch (reason) {
    case kRadioStopped:
    case kRadioCompleted: break;
    case kRadioSyncTimeout: RHUNE_ERROR("[GR] Sync timeout. Tkt: %d", request.ticket); break;
    case kRadioYielded: RHUNE_ERROR("[GR] Sched Conflict. Tkt: %d", request.ticket); break;
    case kRadioWrongSyncWord: RHUNE_ERROR("[GR] Wrong sync. Tkt: %d", request.ticket); break;
    case kRadioTooLate: RHUNE_ERROR("[GR] Time too close or elapsed. Tkt: %d", request.ticket); break;
    default: RHUNE_ERROR("[GR] RngCmplt unexpected reason 0x%x. Tkt: %d", reason, request.ticket);
  }
  if (is_wanted) state_ = has_completed ? State::stopped : State::waiting_for_trigger;
  if (next_session_ == NextSession::restart)
    postpone_end(reason);
  else if (has_completed || !is_wanted)
    report_end();
  return IoStatus::ok;
}

IoStatus BEVGeneralizedRangingJob::handleSSFComplete(const RhunePacketRecord& event, u64) {
  if (context_.delegate.isLogVerbose())
    RHUNE_LOG("[GR] sf st: %x, poll rx st: %x. addr 0x%llx. ", event.status, event.at<u16>(52),
              to_long_long(event.at<u64>(35)));
  return handle_cycle_end(event, 43, true);
}

// Handles the end of a ranging cycle. Restarts a session of the type ND (see is_nd_session()) that has missed too many
// cycles in a row. For other types, commands the radio to clear outdated session data. The command is repeated every few
// cycles, because the radio may not have received the previous one.
IoStatus BEVGeneralizedRangingJob::handle_cycle_end(const RhunePacketRecord& event, u32 interval_at,
                                                    bool has_interval) {
  constexpr u32 kMaxMissed = 5;
  constexpr float kMaxIntervals = 2.5f;
  const u16 interval = event.at<u16>(interval_at);
  if (has_interval && !interval_) interval_ = interval;
  const float age = static_cast<float>(HMX_get_time() - last_data_) / 1000;
  if (!is_nd_session() && last_data_ && age > static_cast<float>(interval) * kMaxIntervals)
    ignore(clearSessionData());
  const bool is_missed = event.status == kRadioNoSignal;
  if (is_missed && is_nd_session()) RHUNE_LOG("[GR ND] missed ranging cycle. Tkt: %d. ", request.ticket);
  missed_cycles_ = is_missed ? missed_cycles_ + 1 : 0;
  if (is_nd_session() && missed_cycles_ >= kMaxMissed && state_ != State::stopping) {
    missed_cycles_ = 0;
    ignore(scheduleRestart("GRNDMisCycLim"));
  }
  return IoStatus::ok;
}

void BEVGeneralizedRangingJob::handle_update_response(const RhunePacketRecord& response) {
  if (!response.status) return update_.begin();
  update_.end();
  report_failed_update("rsp, ", response.status);
}
bool BEVGeneralizedRangingJob::handle_update_complete(const RhunePacketRecord& event) {
  if (!update_.end()) return false;
  if (event.status) report_failed_update("", event.status);
  return true;
}
void BEVGeneralizedRangingJob::report_failed_update(const char* source, u16 status) {
  RHUNE_ERROR("[GR] %sUAP scheduling failed. Status: %x. Tkt: %d", source, status, request.ticket);
  report_error(RangingStatus::update_not_scheduled, RangingErrorDetail::none, status);
}

void BEVGeneralizedRangingJob::taskInvalidated(RhuneSchedulerTask& task) {
  RHUNE_DEBUG("[GR] Task invalidated. Task id: %d. Tkt: %d", task.id, request.ticket);
  end_session();
}

// The next advertisement starts the session again, unless it was requested to stop.
void BEVGeneralizedRangingJob::on_session_lost(RhuneSchedulerTask& task) {
  if (task.is_wanted()) next_session_ = NextSession::restart;
  end_session();
  if (next_session_ != NextSession::restart) return report_end();
  postpone_end(kRadioCompleted);
  if (!task.is_wanted()) return;
  state_ = State::waiting_for_trigger;
  ignore(finalizeRestart());
}
