// Answers the advertisements of all devices that the host allows. There is a separate session for each device.
#include "hub/ranging/jobs/kinds.h"
#include "hub/ranging/log.h"

namespace {
class BEVRhuneP2SResponderJob final : public BEVRhuneJob {
 public:
  using BEVRhuneJob::BEVRhuneJob;

  bool accepts_advertisement(const RhuneAdvertisementEvent& event) override {
    return event.is_received && event.is_request_to_share();
  }

  void handle_advertisement(const RhuneAdvertisementEvent& event) override {
    if (context_.delegate.advertisers().isAdvertisementFiltered(event)) return;
    const auto is_peer = [&](auto& task) {
      return is_own_task(task) && task.peer_address() == event.address;
    };
    const auto known = std::ranges::find_if(context_.scheduler.tasks(), is_peer);
    const bool is_known = known != context_.scheduler.tasks().end();
    if (is_known && known->state() != RhuneTaskState::waiting_for_trigger) return;
    const auto start = computeResponderTiming(context_.delegate, event);
    if (!start) return;
    publish_event(RhuneJobEvent::started, 2);
    if (!is_known && count() == kMaxPeers) return remove_oldest_session(event.address);
    RhuneSchedulerTask* const task = is_known ? &*known : context_.scheduler.createTask(request, *this);
    if (!task) return report_error(RangingErrorDetail::task_not_created, event.address);
    task->set_peer_address(event.address);
    if (context_.scheduler.runTask(*task, *start, kResponderStartUncertainty) != IoStatus::ok)
      report_error(RangingErrorDetail::task_not_run, event.address);
  }

  void allowlistDidChange() override {
    for (RhuneSchedulerTask& task : context_.scheduler.tasks())
      if (is_own_task(task) && !context_.delegate.advertisers().isInAllowlist(task.peer_address()) &&
          context_.scheduler.invalidateTask(task) != IoStatus::ok)
        RHUNE_ERROR("allowlistDidChange: Failed to invalidate task.");
  }

  IoStatus stopJob() override {
    RHUNE_DEBUG("BEVRhuneP2SResponderJob stop job. Ticket Id: %d", request.ticket);
    publish_event(RhuneJobEvent::stopped, 0);
    for (RhuneSchedulerTask& task : context_.scheduler.tasks())
      if (is_own_task(task)) ignore(context_.scheduler.invalidateTask(task));
    is_ranging_ = false;
    return IoStatus::ok;
  }

  void taskInvalidated(RhuneSchedulerTask& task) override {
    is_ranging_ &= context_.scheduler.has_session(*this, &task);
  }
  void on_session_lost(RhuneSchedulerTask& task) override {
    if (!context_.scheduler.has_session(*this, &task)) BEVRhuneJob::on_session_lost(task);
  }
  // Does not set `is_ranging_` to false, because the job's other sessions may still be running.
  void onTaskStopped(RhuneSchedulerTask&) override {}

  IoStatus handleRangeResponse(const RhunePacketRecord& response) override {
    const u16 status = response.status;
    if (!status) return IoStatus::ok;
    if (response.id() != kEnablePointToShareRanging) return IoStatus::error;
    // The next advertisement starts another attempt.
    const bool comes_again = status == kRadioTooLate || status == kRadioBusy;
    if (comes_again)
      RHUNE_ERROR("[P2S] RngEnbl failed with %x. Scheduling restart. Tkt: %d", status, request.ticket);
    else
      RHUNE_ERROR("[P2S] RngEnbl failed with %x. Tkt: %d", status, request.ticket);
    const IoStatus cleaned_up = remove_rejected_session(response.session, "[P2S] Failed to cleanup task");
    if (!comes_again || cleaned_up != IoStatus::ok) return IoStatus::error;
    RHUNE_LOG("[P2S] Removing task_id %d for retry. Tkt: %d", response.session, request.ticket);
    return IoStatus::ok;
  }

  // Measurements are not expected, because the initiator measures.
  IoStatus handleRangeResult(const RangeMeasurement& measurement) override {
    const u16 status = measurement.radio.status;
    const u8 session_type = measurement.radio.data[0];
    if (session_type != request.session_type) {
      RHUNE_ERROR("P2S Responder: meas w/ bad sess type %d", session_type);
    } else if (status == kRadioNoSignal) {
      RHUNE_DEBUG("P2S Responder Missed Ranging Cycle");
      return IoStatus::ok;
    } else if (status) {
      RHUNE_ERROR("P2S ERROR CODE: %d", status);
    } else {
      RHUNE_ERROR("P2S responder is not supposed to get measurements");
    }
    return IoStatus::error;
  }

  IoStatus handleSSFComplete(const RhunePacketRecord& event, u64 size) override {
    // A session that is being ended may still complete a cycle.
    const RhuneSchedulerTask* const task = context_.scheduler.find(event.session);
    if (event.status == kRadioOk && task && task->is_wanted() && !std::exchange(is_ranging_, true)) {
      publish_event(RhuneJobEvent::ranging, 1);
      context_.delegate.advertisers().releaseFromDisallowList(event.at<u64>(35));
    }
    context_.delegate.publishReport(
        context_.delegate.to_hub_time(event.at<u64>(25)),
        RhuneHostReport::of(HostReportKind::generalized_status, u8{1}, request.ticket, size, event));
    return IoStatus::ok;
  }

  // Handles the end of a session. The host is only notified when no other session of the job remains.
  IoStatus handleRangeComplete(const RhunePacketRecord& event) override {
    const RhuneJobEvent::Reason reason = to_end_reason(event.session, event.at<u16>(24));
    if (context_.scheduler.has_session(*this, context_.scheduler.find(event.session)))
      postpone_end(event.at<u16>(24));
    else
      publish_event(RhuneJobEvent::ended, reason);
    return IoStatus::ok;
  }

 private:
  static constexpr u32 kMaxPeers = 25;

  bool is_own_task(const RhuneSchedulerTask& task) const { return task.owner == this; }
  u32 count() const {
    return static_cast<u32>(
        std::ranges::count_if(context_.scheduler.tasks(), [&](auto& task) { return is_own_task(task); }));
  }

  // Returns the reason that is reported to the host. Peers that did not answer are blocked for a while.
  RhuneJobEvent::Reason to_end_reason(u16 session, u16 reason) {
    if (reason == kRadioCompleted) {
      RHUNE_LOG("P2S Responder ErrorSessionCompleted. Ticket %d", request.ticket);
      return RhuneJobEvent::completed;
    }
    if (reason != kRadioSyncTimeout) {
      RHUNE_ERROR("P2S Responder RhuneFWErrorCode %d for ticket %d", reason, request.ticket);
      return RhuneJobEvent::other;
    }
    const RhuneSchedulerTask* const task = context_.scheduler.find(session);
    if (task && !context_.delegate.advertisers().disallow(task->peer_address(), HMX_get_time()))
      RHUNE_ERROR("Failed to add disallow list. 0x%llx", to_long_long(task->peer_address()));
    return RhuneJobEvent::sync_timeout;
  }

  // Removes the oldest session. The new peer can use the free slot with its next advertisement. If the oldest session is
  // already being removed, no other one has to end. Sessions that the radio has stopped are skipped, because the event
  // that would free their slots may have been lost.
  void remove_oldest_session(u64 peer) {
    RhuneSchedulerTask* oldest = nullptr;
    for (RhuneSchedulerTask& task : context_.scheduler.tasks())
      if (is_own_task(task) && task.session != RhuneSchedulerTask::SessionState::ending &&
          (!oldest || task.start < oldest->start))
        oldest = &task;
    if (oldest) {
      RHUNE_LOG("P2SResp load balancing. Invalidating task id:%d", oldest->id);
      ignore(context_.scheduler.invalidateTask(*oldest));
    }
    report_error(RangingErrorDetail::out_of_resources, peer);
  }
  void report_error(RangingErrorDetail detail, u64 peer) {
    report({.status = RangingStatus::task_not_spawned,
            .detail = detail,
            .arguments = {request.ticket, static_cast<s64>(peer)}});
  }
};

constinit JobPool<BEVRhuneP2SResponderJob, 1> responder_jobs;
}  // namespace

JOB_KIND(share_responder, responder_jobs);
