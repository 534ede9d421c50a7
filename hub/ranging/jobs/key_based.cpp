// A ranging session with a device that has the same key as this device. The measurements are grouped into blocks, and
// the host receives reports about the session's health.
#include <cmath>

#include "hub/ranging/jobs/block_monitor.h"
#include "hub/ranging/jobs/kinds.h"
#include "hub/ranging/log.h"

namespace {
class BEVRhuneTovikJob final : public BEVRhuneJob {
 public:
  BEVRhuneTovikJob(const ServiceRequest& request, const JobContext& context) : BEVRhuneJob(request, context) {
    RHUNE_LOG("#tovik init. Ticket Id: %d", request.ticket);
    ensure_task();  // reserves a session of the radio, so that one is free when the job starts
  }
  ~BEVRhuneTovikJob() override { RHUNE_DEBUG("#tovik destructor. Ticket Id: %d", request.ticket); }

  IoStatus startJob(const RangingTrigger& trigger) override;
  IoStatus stopJob() override {
    RHUNE_LOG("#tovik stopJob. Ticket: %d", request.ticket);
    return BEVRhuneJob::stopJob();
  }
  IoStatus handleRangeResponse(const RhunePacketRecord& response) override;
  IoStatus handleRangeComplete(const RhunePacketRecord& event) override;
  IoStatus handleInitiatorBlockComplete(const RhunePacketRecord& event, u64 size) override;
  IoStatus handleResponderBlockComplete(const RhunePacketRecord& event, u64 size) override {
    return forward_ranging_block(true, event, size);
  }
  void taskInvalidated(RhuneSchedulerTask& task) override {
    RHUNE_DEBUG("#tovik task invalidated. Task id: %d. Ticket: %d", task.id, request.ticket);
    state_ = State::waiting_for_trigger;
  }
  // Only handles a session that could not start. The radio reports the end of a running session by a further event.
  void onTaskStopped(RhuneSchedulerTask&) override {
    if (state_ == State::waiting_for_confirmation) state_ = State::waiting_for_trigger;
  }
  bool isRanging() const override { return state_ != State::waiting_for_trigger; }

  void report_statistics(u8 reason) override {
    const auto report = RhuneHostReport::of(HostReportKind::session_statistics, reason, request.ticket,
                                            monitor_.statistics());
    // The report is urgent, unless the host has requested it (reason 0).
    context_.delegate.publishReport(HMX_get_time(), report, reason != 0);
  }

 private:
  enum class State : u8 { waiting_for_trigger = 1, waiting_for_confirmation = 2, running = 3 };
  using Reason = BEVRhuneTovikBlockMonitor::AlertReason;

  bool is_responder() const { return request.byte(55) == 1; }
  std::optional<u64> determine_start_time(const RangingTrigger& trigger);
  std::optional<u64> convert_start_time(const RangingTrigger& trigger);
  bool require_state(State state);
  IoStatus confirm_start(const RhunePacketRecord& response);
  void report_end(u16 reason);
  void log_block(const BEVRhuneTovikBlockMonitor::Block& block, std::optional<Reason> reason) const;
  void report_error(RangingErrorDetail detail, s64 first = 0, s64 second = 0) {
    report_and_log({.status = RangingStatus::key_based_ranging_failed,
                    .detail = detail,
                    .arguments = {first, second},
                    .has_ticket = true,
                    .ticket = request.ticket});
  }

  State state_ = State::waiting_for_trigger;
  u64 start_ = 0;  // start time of the session, in microseconds of the radio's clock
  BEVRhuneTovikBlockMonitor monitor_;
};

bool BEVRhuneTovikJob::require_state(State state) {
  if (state_ == state) return true;
  constexpr const char* kComplaints[] = {"not waiting trigger", "Not WaitRngEnblConf", "wasn't running"};
  RHUNE_ERROR("#tovik %s. Ticket: %d", kComplaints[static_cast<u32>(state) - 1], request.ticket);
  report_error(RangingErrorDetail::invalid_job_state, static_cast<s64>(state_), static_cast<s64>(state));
  return false;
}

IoStatus BEVRhuneTovikJob::startJob(const RangingTrigger& trigger) {
  RHUNE_DEBUG("#tovik startJob. Ticket: %d", request.ticket);
  constexpr u8 kBluetoothTimebase = 2;
  if (trigger.ticket != request.ticket) return IoStatus::error;
  // If the radio has refused to stop the session, it may have ended by itself.
  const RhuneSchedulerTask* const task = context_.scheduler.find(*this);
  if (state_ == State::running && task && task->state() == RhuneTaskState::waiting_for_trigger)
    state_ = State::waiting_for_trigger;
  if (!require_state(State::waiting_for_trigger)) return IoStatus::error;
  if (!ensure_task()) {
    RHUNE_ERROR("#tovik failed to init task. Ticket: %d", request.ticket);
    return IoStatus::no_resources;
  }
  if (trigger.timebase != RangingTrigger::kRadioTimebase && trigger.timebase != kBluetoothTimebase) {
    RHUNE_ERROR("#tovik invalid timebase: %d", trigger.timebase);
    return IoStatus::wrong_timebase;
  }
  const auto start = determine_start_time(trigger);
  if (!start) return IoStatus::error;
  start_ = static_cast<u64>(std::llround(static_cast<double>(*start) / kRadioTicksPerMicrosecond));
  const IoStatus status = run(*start, trigger.uncertainty);
  if (status != IoStatus::ok) {
    start_ = 0;
    return status;
  }
  RHUNE_LOG("#tovik set state = WaitRngEnblConf. Ticket: %d", request.ticket);
  state_ = State::waiting_for_confirmation;
  return status;
}

// Converts the start time to the radio's clock. If the host has not given a time, returns the current time.
std::optional<u64> BEVRhuneTovikJob::convert_start_time(const RangingTrigger& trigger) {
  const u64 now = HMX_get_time();
  if (trigger.timebase == RangingTrigger::kRadioTimebase) {
    if (!trigger.offset) RHUNE_LOG("#tovik start_time_offset_usec = 0. Bypassing BT timesync.");
    if (const auto start = radio_time_after(trigger.offset)) return start;
    RHUNE_ERROR("#tovik failed to convert start time #1. Ticket: %d", request.ticket);
    report_error(RangingErrorDetail::time_not_converted, static_cast<s64>(now));
    return {};
  }
  if (!trigger.offset) RHUNE_LOG("#tovik sessionStartTimeBtClkUSec = 0. Bypassing BT timesync.");
  u64 start;
  if (context_.delegate.b_to_a_time(RangingClock::bluetooth, RangingClock::radio,
                                    trigger.offset ? trigger.offset : now, start))
    return start;
  RHUNE_ERROR("#tovik failed to convert start time #2. Ticket: %d", request.ticket);
  report_error(RangingErrorDetail::time_not_converted);
  return {};
}

// Returns when the radio has to start. A responder listens a little earlier. If the host has not given a time, the
// session starts as soon as both devices can be ready.
std::optional<u64> BEVRhuneTovikJob::determine_start_time(const RangingTrigger& trigger) {
  // All constants are in ticks of the radio.
  constexpr u64 kLead = 768'000, kResponderSoon = 9'600'000, kInitiatorSoon = 115'200'000;
  const auto start = convert_start_time(trigger);
  if (!start) return {};
  if (!trigger.offset) return *start + (is_responder() ? kResponderSoon : kInitiatorSoon);
  return *start - (is_responder() ? kLead : 0);
}

IoStatus BEVRhuneTovikJob::handleRangeResponse(const RhunePacketRecord& response) {
  const u32 id = response.id();
  RHUNE_LOG("#tovik handleRangeResponse. Status: %d. Ticket: %d", response.status, request.ticket);
  if (id == kEnableKeyBasedRanging) return confirm_start(response);
  if (id != kDisableRanging) return IoStatus::error;
  if (!is_known_radio_status(response.status)) {
    RHUNE_LOG("#tovik unknown error code: %u", response.status);
    return IoStatus::unknown;
  }
  if (!require_state(State::running)) return IoStatus::error;
  if (!response.status) state_ = State::waiting_for_trigger;
  return check_stop_response(response);
}

IoStatus BEVRhuneTovikJob::confirm_start(const RhunePacketRecord& response) {
  if (!require_state(State::waiting_for_confirmation)) return IoStatus::error;
  const u64 start = std::exchange(start_, 0);
  const bool is_known = is_known_radio_status(response.status);
  if (!is_known) RHUNE_LOG("#tovik unknown error code: %u", response.status);
  if (response.status) {
    state_ = State::waiting_for_trigger;
    RHUNE_ERROR("#tovik RngEnbl failed w/err %x. Tkt: %d", response.status, request.ticket);
    ignore(remove_rejected_session(response.session, "#tovik Task cleanup failed"));
  } else {
    RHUNE_LOG("#tovik set state = Running. Ticket: %d", request.ticket);
    state_ = State::running;
    monitor_.reset({.block_multiplier = request.byte(71),
                    .without_success = request.block_times[0],
                    .since_start = request.block_times[1],
                    .alert_interval = request.block_times[2],
                    .alert_repeats = request.alert_repeats});
  }
  publish(HostReportKind::key_based_ranging_started, request.ticket, RecordPrefix<24>(response), start);
  return is_known ? IoStatus::ok : IoStatus::unknown;
}

IoStatus BEVRhuneTovikJob::handleRangeComplete(const RhunePacketRecord& event) {
  RHUNE_LOG("#tovik set state = WaitingTrigger. Ticket: %d", request.ticket);
  state_ = State::waiting_for_trigger;
  start_ = 0;
  const u16 reason = event.at<u16>(24);
  if (!is_known_radio_status(reason)) {
    RHUNE_LOG("#tovik unknown reason: %u", reason);
    return IoStatus::unknown;
  }
  report_end(reason);
  return IoStatus::ok;
}

void BEVRhuneTovikJob::report_end(u16 reason) {
  const auto fail = [&](RhuneJobEvent::Reason host_reason) {
    report_and_log({.status = RangingStatus::key_based_ranging_failed,
                    .detail = RangingErrorDetail::range_complete,
                    .has_ticket = true,
                    .ticket = request.ticket,
                    .has_code = true,
                    .code = reason});
    publish_event(RhuneJobEvent::ended, host_reason);
  };
  switch (reason) {
    case kRadioSyncTimeout:
      RHUNE_LOG("#tovik ErrorSessionSyncTimeout. Tkt %d", request.ticket);
      return fail(RhuneJobEvent::sync_timeout);
    case kRadioWrongSyncWord:
      RHUNE_LOG("#tovik SessionWrongSync.  Tkt %d", request.ticket);
      return fail(RhuneJobEvent::wrong_sync_word);
    case kRadioCompleted:
      RHUNE_LOG("#tovik SessionCompleted. Tkt %d", request.ticket);
      return publish_event(RhuneJobEvent::ended, RhuneJobEvent::completed);
    default:
      RHUNE_ERROR("#tovik RhuneFWErrorCode %d for ticket %d", reason, request.ticket);
      publish_event(RhuneJobEvent::ended, RhuneJobEvent::other);
  }
}

void BEVRhuneTovikJob::log_block(const BEVRhuneTovikBlockMonitor::Block& block,
                                 std::optional<Reason> reason) const {
  const bool is_alert = reason == Reason::no_successful_measurement || reason == Reason::too_long_since_start;
  const bool is_repeated = is_alert && monitor_.was_alert_repeated(), is_new = is_alert && !is_repeated;
  RHUNE_LOG("#tovik UWB ses id %u. Blk %d. Dp %d. Hl %d. Ta %d. Tb %d. Rf %d. Mx %d.", request.uwb_session(),
            block.index, reason.has_value(), monitor_.statistics().health,
            is_new && monitor_.is_last_success_too_old(block),
            is_new && reason == Reason::too_long_since_start, is_repeated,
            reason == Reason::repeat_limit_reached);
}

IoStatus BEVRhuneTovikJob::handleInitiatorBlockComplete(const RhunePacketRecord& event, u64 size) {
  const IoStatus status = forward_ranging_block(false, event, size);
  // The last block of an ended session can arrive when the host has already replaced the job.
  if (status != IoStatus::ok || state_ != State::running) return status;
  struct Entry {
    u8 is_invalid, unused;
    s16 metric;
  };
  constexpr u32 kEntries = 88, kHeaderSize = 72, kMax = (sizeof event - kEntries) / sizeof(Entry);
  BEVRhuneTovikBlockMonitor::Block block{.index = event.at<u16>(40),
                                         .has_failed = event.status != kRadioOk,
                                         .successes = event.at<u8>(86),
                                         .metric = {}};
  const u32 entries = event.at<u8>(87);
  if (size == kHeaderSize + entries * sizeof(Entry))
    for (u32 i = 0; i < std::min(entries, kMax); ++i)
      if (const auto entry = event.at<Entry>(kEntries + i * sizeof(Entry)); !entry.is_invalid)
        block.metric = std::max(entry.metric, block.metric.value_or(entry.metric));
  const auto reason = monitor_.add_block(block);
  const bool is_due = monitor_.is_log_due();
  if (is_due || (reason && *reason != Reason::session_health_changed)) log_block(block, reason);
  if (reason) report_statistics(static_cast<u8>(*reason));
  return IoStatus::ok;
}

constinit JobPool<BEVRhuneTovikJob, 8> key_based_jobs;
}  // namespace

JOB_KIND(key_based, key_based_jobs);
