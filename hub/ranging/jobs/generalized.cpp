// Generalized sessions: handles commands of the host, and events of the Bluetooth controller.
#include "hub/ranging/jobs/generalized.h"

#include <algorithm>

#include "common/durations.h"
#include "hub/ranging/jobs/kinds.h"
#include "hub/ranging/log.h"

BEVGeneralizedRangingJob::BEVGeneralizedRangingJob(const ServiceRequest& request, const JobContext& context)
    : BEVRhuneJob(request, context) {
  RHUNE_LOG("[GR] initialized. Tkt %d. ND: [%d]", request.ticket, is_nd_session());
  if (!ensure_task()) report_error(RangingStatus::task_not_spawned, RangingErrorDetail::task_not_created);
}
BEVGeneralizedRangingJob::~BEVGeneralizedRangingJob() {
  RHUNE_DEBUG("[GR] destructor. Ticket Id: %d", request.ticket);
}

IoStatus BEVGeneralizedRangingJob::startJob(const RangingTrigger& trigger) {
  RHUNE_LOG("[GR] startJob. tkt: %d, role: %s", request.ticket, role());
  trigger_ = trigger;
  if (next_session_ != NextSession::restart)
    next_session_ = state_ == State::stopping ? NextSession::requested : NextSession::none;
  const IoStatus status = isRanging() ? scheduleRestart("StartJob") : IoStatus::ok;
  if (status == IoStatus::ok && state_ != State::stopping) state_ = State::waiting_for_trigger;
  return status;
}

IoStatus BEVGeneralizedRangingJob::stopJob() {
  next_session_ = NextSession::none;
  const IoStatus status = stop_session();
  if (status == IoStatus::ok) wanted_subrate_ = 0;
  return status;
}

IoStatus BEVGeneralizedRangingJob::stop_session() {
  RHUNE_LOG("[GR] stopJob internal. Tkt: %d", request.ticket);
  if (state_ == State::stopped) return IoStatus::ok;
  RhuneSchedulerTask* const task = find_task();
  const RhuneTaskState state = task ? context_.scheduler.getTaskState(*task) : RhuneTaskState::none;
  if (state == RhuneTaskState::waiting_for_firmware || state == RhuneTaskState::running) {
    if (state_ == State::stopping && task->pending_command == kDisableRanging) return IoStatus::ok;
    const IoStatus status = context_.scheduler.suspendTask(*task);
    if (status == IoStatus::ok) state_ = State::stopping;
    return status;
  }
  state_ = State::stopped;
  if (next_session_ == NextSession::restart) return IoStatus::ok;
  postponed_end_.reset();
  RHUNE_LOG("[GR] had no task, so reporting stopped. Tkt: %d", request.ticket);
  publish_event(RhuneJobEvent::stopped, 0);
  return IoStatus::ok;
}

// Handles the end of a session. The radio reports the end twice, by a response and by an event. Whichever arrives first
// changes `state_`, so that the other one has no effect.
void BEVGeneralizedRangingJob::end_session() {
  is_ranging_ = false;
  update_.end();
  subrate_update_.end();
  missed_cycles_ = 0;
  interval_.reset();
  if (state_ == State::starting) state_ = State::waiting_for_trigger;
  if (state_ != State::stopping) return;
  state_ = next_session_ == NextSession::requested ? State::waiting_for_trigger : State::stopped;
  if (next_session_ == NextSession::restart) ignore(finalizeRestart());
}

IoStatus BEVGeneralizedRangingJob::scheduleRestart(const char* reason) {
  RHUNE_LOG("[GR] sched restart (%s). Tkt: %d", reason, request.ticket);
  next_session_ = NextSession::restart;
  const IoStatus status = stop_session();
  if (status != IoStatus::ok) next_session_ = NextSession::none;
  return state_ == State::stopped ? finalizeRestart() : status;
}

IoStatus BEVGeneralizedRangingJob::finalizeRestart() {
  // 0: none, 1: restore the subrate, 2: apply a subrate that was not in effect yet, 3: report the full rate
  const int action = wanted_subrate_ ? (wanted_subrate_ == subrate_ ? 1 : 2) : (subrate_ ? 3 : 0);
  RHUNE_LOG("[GR] finalize restart. silentRestartSubrateAction_: %d. Tkt: %d", action, request.ticket);
  if (trigger_) {
    RHUNE_LOG("[GR] restarting. Tkt: %d", request.ticket);
    return startJob(*trigger_);
  }
  RHUNE_ERROR("[GR] restart needed but no trigger command. Tkt: %d", request.ticket);
  return IoStatus::error;
}

IoStatus BEVGeneralizedRangingJob::updateSessionData(const SessionData& data) {
  if (data.length > sizeof data.data) {
    RHUNE_ERROR("payload.len too large. %d", data.length);
    return IoStatus::too_long;
  }
  const RhuneSchedulerTask* const task = find_task();
  if (!task || !is_ranging_) return IoStatus::aborted;
  last_data_ = HMX_get_time();
  return context_.radio.sendSessionData(task->id, data);
}

// Functions that handle events of the Bluetooth controller.
const char* BEVGeneralizedRangingJob::reason_to_ignore(const RhuneAdvertisementEvent& event) const {
  if (event.is_received != is_responder()) return "";
  if (request.trigger == kNoAdvertisement) return ": nonAdvTrigger, Tkt: ";
  if (!trigger_) return ": no trigger command, Tkt: ";
  const bool is_time = state_ == State::waiting_for_trigger || (!is_responder() && state_ == State::running);
  return is_time ? nullptr : ". State: ";
}

bool BEVGeneralizedRangingJob::is_expected_advertisement(const RhuneAdvertisementEvent& event) const {
  const char* const refusal = reason_to_ignore(event);
  if (!refusal && event.is_received && event.address != trigger_->peer) {
    if (context_.delegate.isLogVerbose())
      RHUNE_ERROR("[GR] mismatching init addr %llx,%llx.", to_long_long(event.address),
                  to_long_long(trigger_->peer));
    return false;
  }
  if (!refusal || !*refusal || !context_.delegate.isLogVerbose()) return !refusal;
  const char* const what = event.is_received ? "Rx" : "Tx";
  if (*refusal == '.')
    RHUNE_ERROR("[GR] ignoring BT %s%s%s", what, refusal, state_name());
  else
    RHUNE_ERROR("[GR] ignoring BT %s%s%d", what, refusal, request.ticket);
  return false;
}

// Returns whether the job waits for this advertisement. If this device's own Bluetooth address has changed, restarts
// the session, because the other device only recognises the new address.
bool BEVGeneralizedRangingJob::accepts_advertisement(const RhuneAdvertisementEvent& event) {
  constexpr u8 kTypes[] = {2, 14, 19};
  const u8 type = std::ranges::find(kTypes, event.packet[0]) == std::end(kTypes) ? 0 : event.packet[0];
  if (!request.has_advertisement_trigger || type != request.packet_type) return false;
  if (!event.is_received) {
    const auto before = std::exchange(own_address_, event.address);
    const RhuneSchedulerTask* const task = find_task();
    if (before && *before != event.address && state_ != State::stopping && task &&
        context_.scheduler.getTaskState(*task) == RhuneTaskState::running)
      return scheduleRestart("AddrRoll") != IoStatus::ok;
  }
  return is_expected_advertisement(event);
}

bool BEVGeneralizedRangingJob::requiresBluetoothConnectionEventTrigger() const {
  RHUNE_LOG("[GR] requiresBluetoothConnectionEventTrigger?");
  return false;
}
bool BEVGeneralizedRangingJob::handleBluetoothConnectionEvent(const BluetoothConnectionEvent&) {
  RHUNE_LOG("[GR] handleBluetoothConnectionEvent");
  return false;
}

void BEVGeneralizedRangingJob::set_source_address(RhuneSchedulerTask& task, u64 address) const {
  RHUNE_LOG("[%s] role: %s, src addr: 0x%llx. Tkt: %d", log_prefix(), role(), to_long_long(address),
            request.ticket);
  task.set_source_address(address);
}
void BEVGeneralizedRangingJob::set_destination_address(RhuneSchedulerTask& task, u64 address) const {
  RHUNE_LOG("[%s] role: %s, dst addr: 0x%llx. Tkt: %d", log_prefix(), role(), to_long_long(address),
            request.ticket);
  task.set_destination_address(address);
}

void BEVGeneralizedRangingJob::handle_advertisement(const RhuneAdvertisementEvent& event) {
  const u64 before = std::exchange(last_activity_, HMX_get_time());
  if (context_.delegate.isLogVerbose())
    RHUNE_LOG("[GR] handling %s. Tkt: %d. Last: %llu ms", event.is_received ? "Rx" : "Tx", request.ticket,
              to_long_long((last_activity_ - before) / kMillisecond));
  if (!is_expected_advertisement(event)) return;
  if (event.is_received) return answer(event);
  const bool may_update = request.kind && request.kind != kNoFurtherUpdates;
  if (state_ == State::running) {
    if (request.has_updates && may_update) update(event);
  } else {
    begin(event);
  }
}

void BEVGeneralizedRangingJob::answer(const RhuneAdvertisementEvent& event) {
  RhuneSchedulerTask* const task = this->ensure_task();
  if (!task) {
    RHUNE_ERROR("[GR] _ensureTaskInitialized failed. Tkt: %d", request.ticket);
    return report_error(RangingStatus::task_not_spawned, RangingErrorDetail::task_not_created);
  }
  set_destination_address(*task, event.address);
  if (!own_address_)
    return RHUNE_ERROR("[GR] rsp _populateSourceAddressInRangeEnableCommand failed. Tkt: %d", request.ticket);
  set_source_address(*task, *own_address_);
  const auto start = computeResponderTiming(context_.delegate, event);
  if (!start) return RHUNE_ERROR("[GR] failed to get aux info from bt adv. Tkt: %d", request.ticket);
  if (!schedule_session(*task, *start, kResponderStartUncertainty))
    return RHUNE_ERROR("[GR] Failed to run task. Tkt: %d", request.ticket);
  RHUNE_LOG("[GR] Job starting. bt ch: %d, Tkt: %d", event.channel, request.ticket);
  state_ = State::starting;
}

void BEVGeneralizedRangingJob::begin(const RhuneAdvertisementEvent& event) {
  RhuneSchedulerTask* const task = this->ensure_task();
  if (!task) return report_error(RangingStatus::task_not_spawned, RangingErrorDetail::task_not_created);
  set_source_address(*task, event.address);
  if (is_nd_session()) set_destination_address(*task, trigger_->peer);
  const auto start = compute_initiator_timing(context_.delegate, event);
  if (!start) {
    RHUNE_ERROR("BEVGeneralizedRangingJob: Failed to convert time. Tkt: %d", request.ticket);
    return report_error(RangingStatus::job_not_started, RangingErrorDetail::time_not_converted);
  }
  RHUNE_LOG("[GR] Running task. Tkt: %d", request.ticket);
  schedule_session(*task, *start, 0);
}

bool BEVGeneralizedRangingJob::schedule_session(RhuneSchedulerTask& task, u64 start, u32 uncertainty) {
  const bool is_restart = std::exchange(next_session_, NextSession::none) == NextSession::restart;
  const IoStatus status = context_.scheduler.runTask(task, start, uncertainty);
  if (status != IoStatus::ok) {
    report_error(RangingStatus::task_not_spawned, RangingErrorDetail::task_not_run, static_cast<u32>(status));
  } else if (!is_restart) {
    reported_subrate_ = 0;
    publish_event(RhuneJobEvent::started, 2);
  }
  return status == IoStatus::ok;
}

void BEVGeneralizedRangingJob::update(const RhuneAdvertisementEvent& event) {
  const RhuneSchedulerTask* const task = find_task();
  if (!task) return RHUNE_ERROR("[GR] no taskRef. Can't schedule UAP. Tkt: %d", request.ticket);
  if (update_.is_pending()) return;
  const auto start = compute_initiator_timing(context_.delegate, event);
  if (!start) return RHUNE_ERROR("Initiator time conversion failed. Tkt: %d", request.ticket);
  if (sendScheduleGRUAPCommand(context_.radio, task->id, request.byte(57), *start)) return;
  report({.status = RangingStatus::update_not_scheduled, .arguments = {task->id}});
}

namespace {
class GeneralizedJobPool final : public JobPool<BEVGeneralizedRangingJob, 5> {
  BEVRhuneJob* create(const ServiceRequest& request, const JobContext& context) override {
    const std::span jobs = slots();
    const auto free = static_cast<u64>(std::ranges::count(jobs, nullptr));
    RHUNE_LOG("CreateGRJob. size: %zu, cap: %zu", jobs.size() - free, jobs.size());
    if (!free) RHUNE_ERROR("[GR] AT CAPACITY.");
    return JobPool::create(request, context);
  }
};
constinit GeneralizedJobPool generalized_jobs;
}  // namespace
JOB_KIND(generalized, generalized_jobs);
