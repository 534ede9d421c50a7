// One session with another device, which starts with a Bluetooth advertisement: this device's own, or the other one's. It
// carries data of the host, ranges less often if the host wants that, and is started again when it has gone wrong.
#include <algorithm>

#include "hub/ranging/jobs/kinds.h"
#include "hub/ranging/log.h"

namespace {
class BEVGeneralizedRangingJob final : public BEVRhuneJob {
 public:
  BEVGeneralizedRangingJob(const ServiceRequest& request, const JobSetting& setting)
      : BEVRhuneJob(request, setting) {
    RHUNE_LOG("[GR] initialized. Tkt %d. ND: [%d]", request.ticket, is_nd());
    if (!task()) complain(RangingStatus::task_not_spawned, RangingDetail::task_not_made);
  }
  ~BEVGeneralizedRangingJob() override { RHUNE_DEBUG("[GR] destructor. Ticket Id: %d", request.ticket); }

  // The host.
  IoStatus startJob(const RangingTrigger& trigger) override;
  IoStatus stopJob() override;
  IoStatus updateSessionData(const SessionData& data) override;
  IoStatus clearSessionData() override {
    return updateSessionData({.ticket = request.ticket, .length = 0, .data = {}});
  }
  IoStatus throttleSubrate(u8 subrate) override;
  bool isRanging() const override { return state_ == State::starting || state_ == State::running; }

  // The Bluetooth controller.
  u64 lastActivity() const override { return last_activity_; }
  bool takesAdvertisement(const RhuneAdvertisementEvent& event) override;
  void handleAdvertisement(const RhuneAdvertisementEvent& event) override;
  bool requiresBluetoothConnectionEventTrigger() const override {
    RHUNE_LOG("[GR] requiresBluetoothConnectionEventTrigger?");
    return false;
  }
  void handleBluetoothConnectionEvent(const BluetoothConnectionEvent&) override {
    RHUNE_LOG("[GR] handleBluetoothConnectionEvent");
  }

  // The radio.
  IoStatus handleRangeResponse(const RhunePacketRecord& response) override;
  IoStatus handleRangeResult(const RangeMeasurement& measurement) override;
  IoStatus handleRangeComplete(const RhunePacketRecord& event) override;
  IoStatus handleSSFComplete(const RhunePacketRecord& event, u64) override {
    if (setting_.delegate.isLogVerbose())
      RHUNE_LOG("[GR] sf st: %x, poll rx st: %x. addr 0x%llx. ", event.status, event.at<u16>(52),
                llu(event.at<u64>(35)));
    return end_cycle(event, 43, true);
  }
  IoStatus handleMSFComplete(const RhunePacketRecord& event, u64) override {
    return end_cycle(event, 35, event.status == kRadioOk);
  }
  void handleUpdateResponse(const RhunePacketRecord& response) override;
  bool handleUpdateComplete(const RhunePacketRecord& event) override;
  IoStatus handleSubrateResponse(const RhunePacketRecord& response) override;
  IoStatus handleSubrateEvent(const RhunePacketRecord& event) override;
  void taskInvalidated(RhuneSchedulerTask& task) override {
    RHUNE_DEBUG("[GR] Task invalidated. Task id: %d. Tkt: %d", task.id, request.ticket);
    is_ranging_ = has_update_ = awaits_subrate_ = false;
  }

 private:
  enum class State : u8 { waiting_trigger, starting, running, stopping, stopped };
  const char* name_of_state() const {
    constexpr const char* kNames[] = {"WaitingTrigger", "Starting", "Running", "Stopping", "Stopped"};
    return kNames[static_cast<u32>(state_)];
  }
  // After a restart the radio ranges at full rate: what the host hears of it.
  enum class Resumption : u8 { none, silent, told, reset };
  enum class SubrateNews : u8 { changed = 0, refused = 1, resumed = 2 };

  static constexpr u8 kNoAdvertisement = 4, kOnceOnly = 5;  // a trigger; a mode

  bool is_nd() const { return request.session_type == 23; }
  bool is_responder() const { return request.byte(55) == 1; }
  const char* role() const { return is_responder() ? "R" : "I"; }
  const char* mark() const { return is_nd() ? "GR ND" : "GR"; }
  void set_source(RhuneSchedulerTask& task, u64 address) const;
  void set_destination(RhuneSchedulerTask& task, u64 address) const;
  RhuneSchedulerTask* own_task() { return setting_.scheduler.find(*this); }

  const char* refusal_of(const RhuneAdvertisementEvent& event) const;  // null: it is awaited
  bool is_awaited(const RhuneAdvertisementEvent& event) const;
  void answer(const RhuneAdvertisementEvent& event);
  void begin(const RhuneAdvertisementEvent& event);
  void update(const RhuneAdvertisementEvent& event);
  bool run_at(RhuneSchedulerTask& task, u64 start, u32 uncertainty);

  IoStatus begin_refused(const RhunePacketRecord& response);
  IoStatus stop_session(bool is_told, bool& is_done);
  IoStatus scheduleRestart(const char* reason);
  IoStatus finalizeRestart();
  void resume_subrate();
  IoStatus end_cycle(const RhunePacketRecord& event, u32 interval_at, bool has_interval);
  void publish_subrate(u16 interval, u8 subrate, SubrateNews news, const auto&... more) {
    publish(HostReportKind::subrate, request.ticket, interval, subrate, news, more...);
  }
  void complain(RangingStatus status, RangingDetail detail, s64 more = 0) {
    report({.status = status, .detail = detail, .arguments = {request.ticket, more}});
  }

  State state_ = State::stopped;
  std::optional<RangingTrigger> trigger_;
  std::optional<u64> own_address_;
  std::optional<u16> interval_;  // milliseconds
  u64 last_activity_ = 1, last_data_ = 0, missed_cycles_ = 0;
  bool restarts_ = false, has_update_ = false;

  u8 subrate_ = 0, wanted_subrate_ = 0;
  bool awaits_subrate_ = false;
  Resumption resumption_ = Resumption::none;
};

// The host.
IoStatus BEVGeneralizedRangingJob::startJob(const RangingTrigger& trigger) {
  RHUNE_LOG("[GR] startJob. tkt: %d, role: %s", request.ticket, role());
  trigger_ = trigger;
  const IoStatus status = isRanging() ? scheduleRestart("StartJob") : IoStatus::ok;
  if (state_ != State::stopping) state_ = State::waiting_trigger;
  return status;
}

IoStatus BEVGeneralizedRangingJob::stopJob() {
  restarts_ = false;
  wanted_subrate_ = 0;
  bool is_done;
  return stop_session(true, is_done);
}

IoStatus BEVGeneralizedRangingJob::stop_session(bool is_told, bool& is_done) {
  RHUNE_LOG("[GR] stopJob internal. Tkt: %d", request.ticket);
  is_done = true;
  if (state_ == State::stopped) return IoStatus::ok;
  RhuneSchedulerTask* const task = own_task();
  const RhuneTaskState state = task ? setting_.scheduler.getTaskState(*task) : RhuneTaskState::none;
  if (state == RhuneTaskState::waiting_firmware || state == RhuneTaskState::running) {
    is_done = false;
    state_ = State::stopping;
    return setting_.scheduler.suspendTask(*task);
  }
  state_ = State::stopped;
  if (!is_told) return IoStatus::ok;
  RHUNE_LOG("[GR] had no task, so reporting stopped. Tkt: %d", request.ticket);
  post(RhuneJobEvent::stopped, 0);
  return IoStatus::ok;
}

IoStatus BEVGeneralizedRangingJob::scheduleRestart(const char* reason) {
  RHUNE_LOG("[GR] sched restart (%s). Tkt: %d", reason, request.ticket);
  restarts_ = true;
  resumption_ = Resumption::none;
  bool is_done;
  const IoStatus status = stop_session(false, is_done);
  return is_done ? finalizeRestart() : status;
}

IoStatus BEVGeneralizedRangingJob::finalizeRestart() {
  resumption_ = wanted_subrate_ ? wanted_subrate_ == subrate_ ? Resumption::silent : Resumption::told
                : subrate_      ? Resumption::reset
                                : Resumption::none;
  RHUNE_LOG("[GR] finalize restart. silentRestartSubrateAction_: %d. Tkt: %d", static_cast<int>(resumption_),
            request.ticket);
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
  const RhuneSchedulerTask* const task = own_task();
  if (!task || !is_ranging_) return IoStatus::aborted;
  last_data_ = HMX_get_time();
  return setting_.radio.sendSessionData(task->id, data);
}

IoStatus BEVGeneralizedRangingJob::throttleSubrate(u8 subrate) {
  const RhuneSchedulerTask* const task = own_task();
  if (!task || !is_ranging_) {
    RHUNE_ERROR("#throttle no task or not ranging");
    return IoStatus::aborted;
  }
  if (awaits_subrate_) {
    RHUNE_ERROR("#throttle subratingRequestOutstanding_ is true");
    return IoStatus::busy;
  }
  wanted_subrate_ = subrate;
  if (subrate == subrate_) {
    RHUNE_LOG("#throttle new subrate equals current: %d", subrate);
    return IoStatus::ok;
  }
  RHUNE_LOG("#throttle update subrate to: %d, ses id: %d, tkt: %d", subrate, task->id, request.ticket);
  return setting_.radio.sendGRSubratingCommand(task->id, subrate);
}

// The Bluetooth controller.
const char* BEVGeneralizedRangingJob::refusal_of(const RhuneAdvertisementEvent& event) const {
  if (event.is_received != is_responder()) return "";
  if (request.trigger == kNoAdvertisement) return ": nonAdvTrigger, Tkt: ";
  if (!trigger_) return ": no trigger command, Tkt: ";
  const bool is_time = state_ == State::waiting_trigger || (!is_responder() && state_ == State::running);
  return is_time ? nullptr : ". State: ";
}

bool BEVGeneralizedRangingJob::is_awaited(const RhuneAdvertisementEvent& event) const {
  const char* const refusal = refusal_of(event);
  if (!refusal || !*refusal || !setting_.delegate.isLogVerbose()) return !refusal;
  const char* const what = event.is_received ? "Rx" : "Tx";
  if (*refusal == '.')
    RHUNE_ERROR("[GR] ignoring BT %s%s%s", what, refusal, name_of_state());
  else
    RHUNE_ERROR("[GR] ignoring BT %s%s%d", what, refusal, request.ticket);
  return false;
}

// Its own address changes from time to time, and the other device knows only the latest.
bool BEVGeneralizedRangingJob::takesAdvertisement(const RhuneAdvertisementEvent& event) {
  constexpr u8 kTypes[] = {2, 14, 19};
  const u8 type = std::ranges::find(kTypes, event.packet[0]) == std::end(kTypes) ? 0 : event.packet[0];
  if (!request.has_advertisement_trigger || type != request.packet_type) return false;
  if (!event.is_received) {
    const auto before = std::exchange(own_address_, event.address);
    const RhuneSchedulerTask* const task = own_task();
    if (before && *before != event.address && task &&
        setting_.scheduler.getTaskState(*task) == RhuneTaskState::running)
      return scheduleRestart("AddrRoll") != IoStatus::ok;
  }
  return is_awaited(event);
}

void BEVGeneralizedRangingJob::set_source(RhuneSchedulerTask& task, u64 address) const {
  RHUNE_LOG("[%s] role: %s, src addr: 0x%llx. Tkt: %d", mark(), role(), llu(address), request.ticket);
  task.set_source(address);
}
void BEVGeneralizedRangingJob::set_destination(RhuneSchedulerTask& task, u64 address) const {
  RHUNE_LOG("[%s] role: %s, dst addr: 0x%llx. Tkt: %d", mark(), role(), llu(address), request.ticket);
  task.set_destination(address);
}

void BEVGeneralizedRangingJob::handleAdvertisement(const RhuneAdvertisementEvent& event) {
  constexpr u64 kMillisecond = 1000;
  const u64 before = std::exchange(last_activity_, HMX_get_time());
  if (setting_.delegate.isLogVerbose())
    RHUNE_LOG("[GR] handling %s. Tkt: %d. Last: %llu ms", event.is_received ? "Rx" : "Tx", request.ticket,
              llu((last_activity_ - before) / kMillisecond));
  if (!is_awaited(event)) return;
  if (event.is_received) return answer(event);
  const bool may_update = request.kind && request.kind != kOnceOnly;
  if (state_ == State::running) {
    if (request.has_updates && may_update) update(event);
  } else {
    begin(event);
  }
}

void BEVGeneralizedRangingJob::answer(const RhuneAdvertisementEvent& event) {
  if (event.address != trigger_->peer) {
    if (setting_.delegate.isLogVerbose())
      RHUNE_ERROR("[GR] mismatching init addr %llx,%llx.", llu(event.address), llu(trigger_->peer));
    return;
  }
  RhuneSchedulerTask* const task = this->task();
  if (!task) {
    RHUNE_ERROR("[GR] _ensureTaskInitialized failed. Tkt: %d", request.ticket);
    return complain(RangingStatus::task_not_spawned, RangingDetail::task_not_made);
  }
  set_destination(*task, event.address);
  if (!own_address_)
    return RHUNE_ERROR("[GR] rsp _populateSourceAddressInRangeEnableCommand failed. Tkt: %d", request.ticket);
  set_source(*task, *own_address_);
  const auto start = computeResponderTiming(setting_.delegate, event);
  if (!start) return RHUNE_ERROR("[GR] failed to get aux info from bt adv. Tkt: %d", request.ticket);
  if (!run_at(*task, *start, kResponderUncertainty))
    return RHUNE_ERROR("[GR] Failed to run task. Tkt: %d", request.ticket);
  RHUNE_LOG("[GR] Job starting. bt ch: %d, Tkt: %d", event.channel, request.ticket);
  state_ = State::starting;
}

void BEVGeneralizedRangingJob::begin(const RhuneAdvertisementEvent& event) {
  RhuneSchedulerTask* const task = this->task();
  if (!task) return complain(RangingStatus::task_not_spawned, RangingDetail::task_not_made);
  set_source(*task, event.address);
  if (is_nd()) set_destination(*task, trigger_->peer);
  const auto start = compute_initiator_timing(setting_.delegate, event);
  if (!start) {
    RHUNE_ERROR("BEVGeneralizedRangingJob: Failed to convert time. Tkt: %d", request.ticket);
    return complain(RangingStatus::job_not_started, RangingDetail::time_not_converted);
  }
  RHUNE_LOG("[GR] Running task. Tkt: %d", request.ticket);
  run_at(*task, *start, 0);
}

bool BEVGeneralizedRangingJob::run_at(RhuneSchedulerTask& task, u64 start, u32 uncertainty) {
  const bool is_restart = std::exchange(restarts_, false);
  const IoStatus status = setting_.scheduler.runTask(task, start, uncertainty);
  if (status != IoStatus::ok)
    complain(RangingStatus::task_not_spawned, RangingDetail::task_not_run, static_cast<u32>(status));
  else if (!is_restart)
    post(RhuneJobEvent::started, 2);
  return status == IoStatus::ok;
}

void BEVGeneralizedRangingJob::update(const RhuneAdvertisementEvent& event) {
  const RhuneSchedulerTask* const task = own_task();
  if (!task) return RHUNE_ERROR("[GR] no taskRef. Can't schedule UAP. Tkt: %d", request.ticket);
  if (has_update_) return;
  const auto start = compute_initiator_timing(setting_.delegate, event);
  if (!start) return RHUNE_ERROR("Initiator time conversion failed. Tkt: %d", request.ticket);
  if (sendScheduleGRUAPCommand(setting_.radio, task->id, request.byte(57), *start)) return;
  report({.status = RangingStatus::update_not_scheduled, .arguments = {task->id}});
}

// The radio.
IoStatus BEVGeneralizedRangingJob::handleRangeResponse(const RhunePacketRecord& response) {
  const u32 id = RhuneRadioMessageHeader{response.header}.id;
  switch (id) {
    case kRangeEnableGeneralized:
    case kRangeEnableGeneralizedND:
      if (!response.status) {
        RHUNE_LOG("[GR] RngEnbl success. State=Running. Tkt: %d", request.ticket);
        state_ = State::running;
        subrate_ = 0;
        return IoStatus::ok;
      }
      return begin_refused(response);
    case kRadioSessionData:
      if (response.status)
        RHUNE_ERROR("[GR] update app pld failed. Err: 0x%04X. Tkt: %d", response.status, request.ticket);
      return IoStatus::ok;
    case kRangeDisable:
      if (state_ != State::stopping)
        RHUNE_ERROR("[GR] RngDsbl wrong state [%s]. Tkt: %d", name_of_state(), request.ticket);
      if (!response.status || state_ != State::stopping) return IoStatus::ok;
      RHUNE_ERROR("[GR] RngDsbl failed with %x. Tkt: %d", response.status, request.ticket);
      restarts_ = false;
      return IoStatus::error;
    default: return IoStatus::error;
  }
}

IoStatus BEVGeneralizedRangingJob::begin_refused(const RhunePacketRecord& response) {
  const bool comes_again = response.status == kRadioTooLate || response.status == kRadioBusy;
  if (comes_again)
    RHUNE_ERROR("[GR] RngEnbl failed with %x. Scheduling restart. Tkt: %d", response.status, request.ticket);
  else
    RHUNE_ERROR("[GR] RngEnbl failed. Err: 0x%X Tkt: %d", response.status, request.ticket);
  ignore(clean_up(response.session, "[GR] Failed to cleanup task"));
  if (state_ == State::starting) state_ = State::waiting_trigger;
  return comes_again ? scheduleRestart("RngRsp") : IoStatus::error;
}

IoStatus BEVGeneralizedRangingJob::handleRangeResult(const RangeMeasurement& measurement) {
  const u8 session_type = measurement.radio.data[0];
  if (session_type != 22 && session_type != 23) {
    RHUNE_ERROR("GR meas w/ bad ses type %d. Tkt: %d", session_type, request.ticket);
    return IoStatus::error;
  }
  const u16 status = measurement.radio.status;
  if (status == kRadioOk && !std::exchange(is_ranging_, true)) {
    RHUNE_LOG("[GR] Did start ranging. Tkt: %d", request.ticket);
    resume_subrate();
    post(RhuneJobEvent::ranging, 1);
  }
  forward(measurement);
  return judge_measurement(status, "");
}

void BEVGeneralizedRangingJob::resume_subrate() {
  if (resumption_ == Resumption::none) return;
  if (resumption_ == Resumption::reset) {
    RHUNE_LOG("#throttle Tkt: %d. Desired subrate was 0, which happened due to restart.", request.ticket);
    publish_subrate(0, 0, SubrateNews::resumed);
    resumption_ = Resumption::none;
    return;
  }
  RHUNE_LOG("#throttle Tkt: %d. Reapplying desired subrate %d.", request.ticket, wanted_subrate_);
  if (throttleSubrate(wanted_subrate_) == IoStatus::ok) return;
  RHUNE_ERROR("#throttle #reapply Failed to send subrate command.");
  resumption_ = Resumption::none;
}

IoStatus BEVGeneralizedRangingJob::handleRangeComplete(const RhunePacketRecord& event) {
  const u16 reason = event.at<u16>(24);
  RHUNE_LOG("[GR] RngCmpltEvt. Ses: %d Reason: %04X Tkt: %d", event.session, reason, request.ticket);
  is_ranging_ = false;
  missed_cycles_ = 0;
  interval_.reset();
  const auto try_again = [&](const char* why) {
    RHUNE_ERROR("[GR] %s. Tkt: %d", why, request.ticket);
    state_ = State::waiting_trigger;
  };
  switch (reason) {
    case kRadioStopped:
    case kRadioCompleted:
      state_ = State::stopped;
      if (!restarts_) post(RhuneJobEvent::ended, RhuneJobEvent::completed);
      break;
    case kRadioSyncTimeout: try_again("Sync timeout"); break;
    case kRadioYielded: try_again("Sched Conflict"); break;
    case kRadioWrongSync: try_again("Wrong sync"); break;
    case kRadioTooLate: try_again("Time too close or elapsed"); break;
    default: RHUNE_ERROR("[GR] RngCmplt unexpected reason 0x%x. Tkt: %d", reason, request.ticket);
  }
  const IoStatus status = setting_.scheduler.cleanupCompletedTask(event.session);
  return restarts_ && state_ == State::stopped ? finalizeRestart() : status;
}

// Old data are taken back, and a session that misses too much is begun anew.
IoStatus BEVGeneralizedRangingJob::end_cycle(const RhunePacketRecord& event, u32 interval_at,
                                             bool has_interval) {
  constexpr u32 kMostMissed = 5;
  constexpr float kMostIntervals = 2.5f;
  const u16 interval = event.at<u16>(interval_at);
  if (has_interval && !interval_) interval_ = interval;
  const float age = static_cast<float>(HMX_get_time() - last_data_) / 1000;
  if (!is_nd() && last_data_ && age > static_cast<float>(interval) * kMostIntervals) {
    ignore(clearSessionData());
    last_data_ = 0;
  }
  const bool is_missed = event.status == kRadioNothingHeard;
  if (is_missed && is_nd()) RHUNE_LOG("[GR ND] missed ranging cycle. Tkt: %d. ", request.ticket);
  missed_cycles_ = is_missed ? missed_cycles_ + 1 : 0;
  if (is_nd() && missed_cycles_ >= kMostMissed) {
    missed_cycles_ = 0;
    ignore(scheduleRestart("GRNDMisCycLim"));
  }
  return IoStatus::ok;
}

void BEVGeneralizedRangingJob::handleUpdateResponse(const RhunePacketRecord& response) {
  has_update_ = !response.status;
  if (response.status) handleUpdateComplete(response);
}
bool BEVGeneralizedRangingJob::handleUpdateComplete(const RhunePacketRecord& event) {
  if (!event.status && !has_update_) return false;
  if (event.status) {
    RHUNE_ERROR("[GR] %sUAP scheduling failed. Status: %x. Tkt: %d", has_update_ ? "" : "rsp, ", event.status,
                request.ticket);
    complain(RangingStatus::update_not_scheduled, RangingDetail::none, event.status);
  }
  has_update_ = false;
  return true;
}

IoStatus BEVGeneralizedRangingJob::handleSubrateResponse(const RhunePacketRecord& response) {
  const u16 status = response.status;
  RHUNE_LOG("#throttle subrate response. Status: %d, Ticket: %d", status, request.ticket);
  awaits_subrate_ = interval_ && !status;
  if (!interval_) {
    RHUNE_ERROR("#throttle subrate response, but no rangingInterval_");
    return IoStatus::unknown;
  }
  if (!status) return IoStatus::ok;
  constexpr u16 kFirst = 0x42;
  constexpr const char* kReasons[] = {"#throttle [GR] invalid subrate",
                                      "[GR] Subrate failed - session is not active",
                                      "[GR] Subrate already pending", "[GR] Subrate already effective"};
  if (status >= kFirst && status < kFirst + std::size(kReasons))
    RHUNE_ERROR("%s. Tkt: %d", kReasons[status - kFirst], request.ticket);
  else
    RHUNE_ERROR("[GR] subrating failed. Status: %x. Tkt: %d", status, request.ticket);
  publish_subrate(*interval_, subrate_, SubrateNews::refused, u32{status});
  return IoStatus::ok;
}

IoStatus BEVGeneralizedRangingJob::handleSubrateEvent(const RhunePacketRecord& event) {
  RHUNE_LOG("#throttle subrate event. Status: %d, Ticket: %d", event.status, request.ticket);
  awaits_subrate_ = false;
  if (!interval_) {
    RHUNE_ERROR("#throttle subrate event, but no rangingInterval_");
    return IoStatus::unknown;
  }
  const Resumption resumption =
      event.status ? Resumption::none : std::exchange(resumption_, Resumption::none);
  if (!event.status) subrate_ = event.at<u8>(27);
  if (resumption == Resumption::silent) {
    RHUNE_LOG("#throttle re-applied subrate silently.");
  } else if (resumption == Resumption::told) {
    RHUNE_LOG("#throttle re-applied subrate and notify AP to sync state.");
    publish_subrate(*interval_, subrate_, SubrateNews::resumed);
  } else if (resumption == Resumption::none) {
    RHUNE_LOG("#throttle applied subrate and send full FW event to AP.");
    publish_subrate(*interval_, subrate_, SubrateNews::changed, u32{event.status}, event);
  }
  return IoStatus::ok;
}

constinit JobPool<BEVGeneralizedRangingJob, 5> pool;
}  // namespace

JOB_KIND(generalized, pool);
