// The part of BEVGeneralizedRangingJob that handles the subrate, with which the session measures less often.
#include "hub/ranging/jobs/generalized.h"
#include "hub/ranging/log.h"

IoStatus BEVGeneralizedRangingJob::throttleSubrate(u8 subrate) {
  const RhuneSchedulerTask* const task = find_task();
  if (!task || !is_ranging_) {
    RHUNE_ERROR("#throttle no task or not ranging");
    return IoStatus::aborted;
  }
  if (subrate_update_.is_pending()) {
    RHUNE_ERROR("#throttle subratingRequestOutstanding_ is true");
    return IoStatus::busy;
  }
  // If the radio's event about the previous change was lost, `subrate_` is outdated.
  const bool is_event_missing = subrate_update_.end();
  wanted_subrate_ = subrate;
  if (subrate == subrate_ && !is_event_missing) {
    RHUNE_LOG("#throttle new subrate equals current: %d", subrate);
    return IoStatus::ok;
  }
  RHUNE_LOG("#throttle update subrate to: %d, ses id: %d, tkt: %d", subrate, task->id, request.ticket);
  reported_subrate_.reset();
  const IoStatus status = context_.radio.sendGRSubratingCommand(task->id, subrate);
  if (status == IoStatus::ok) subrate_update_.begin();
  return status;
}

void BEVGeneralizedRangingJob::resend_missed_event() {
  BEVRhuneJob::resend_missed_event();
  if (is_ranging_) report_subrate();
}

// Applies the host's subrate to a session that has just begun.
void BEVGeneralizedRangingJob::restore_subrate() {
  subrate_ = 0;
  if (wanted_subrate_) {
    RHUNE_LOG("#throttle Tkt: %d. Reapplying desired subrate %d.", request.ticket, wanted_subrate_);
    const u8 reported = reported_subrate_.value_or(0);  // if empty, the restored subrate is reported
    if (throttleSubrate(wanted_subrate_) == IoStatus::ok)
      reported_subrate_ = reported;  // this request is not the host's
    else
      RHUNE_ERROR("#throttle #reapply Failed to send subrate command.");
  } else if (reported_subrate_ != 0) {
    RHUNE_LOG("#throttle Tkt: %d. Desired subrate was 0, which happened due to restart.", request.ticket);
  }
  report_subrate();
}

IoStatus BEVGeneralizedRangingJob::handle_subrate_response(const RhunePacketRecord& response) {
  const u16 status = response.status;
  RHUNE_LOG("#throttle subrate response. Status: %d, Ticket: %d", status, request.ticket);
  subrate_update_.end();
  // If the radio has answered late, its event about the new subrate has already arrived.
  if (is_ranging_ && !status && subrate_ != wanted_subrate_) subrate_update_.begin();
  if (!interval_) {
    RHUNE_ERROR("#throttle subrate response, but no rangingInterval_");
    return IoStatus::unknown;
  }
  if (!status) return IoStatus::ok;
  constexpr u16 kFirst = 0x42;
  if (status == kRadioSameSubrate) subrate_ = wanted_subrate_;
  wanted_subrate_ = subrate_;  // a restart of the session must not apply the refused subrate
  constexpr const char* kReasons[] = {"#throttle [GR] invalid subrate",
                                      "[GR] Subrate failed - session is not active",
                                      "[GR] Subrate already pending", "[GR] Subrate already effective"};
  if (status >= kFirst && status < kFirst + std::size(kReasons))
    RHUNE_ERROR("%s. Tkt: %d", kReasons[status - kFirst], request.ticket);
  else
    RHUNE_ERROR("[GR] subrating failed. Status: %x. Tkt: %d", status, request.ticket);
  publish_subrate(SubrateEvent::refused, u32{status});
  return IoStatus::ok;
}

IoStatus BEVGeneralizedRangingJob::handle_subrate_event(const RhunePacketRecord& event) {
  RHUNE_LOG("#throttle subrate event. Status: %d, Ticket: %d", event.status, request.ticket);
  const bool is_expected = subrate_update_.end();
  if (!event.status) subrate_ = event.at<u8>(27);
  if (!interval_) {
    RHUNE_ERROR("#throttle subrate event, but no rangingInterval_");
    return IoStatus::unknown;
  }
  // The radio may have refused a newer request because this change was still pending.
  if (!event.status) wanted_subrate_ = subrate_;
  if (event.status || !is_expected || !reported_subrate_) {
    RHUNE_LOG("#throttle applied subrate and send full FW event to AP.");
    publish_subrate(SubrateEvent::changed, u32{event.status}, event);
  } else if (reported_subrate_ == subrate_) {
    RHUNE_LOG("#throttle re-applied subrate silently.");
  } else {
    RHUNE_LOG("#throttle re-applied subrate and notify AP to sync state.");
    publish_subrate(SubrateEvent::resumed);
  }
  return IoStatus::ok;
}
