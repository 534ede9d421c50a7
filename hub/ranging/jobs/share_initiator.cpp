// Measures the distances to all devices that receive this device's advertisements.
#include "hub/ranging/jobs/kinds.h"
#include "hub/ranging/log.h"

namespace {
class BEVRhuneP2SInitiatorJob final : public BEVRhuneJob {
 public:
  using BEVRhuneJob::BEVRhuneJob;

  bool accepts_advertisement(const RhuneAdvertisementEvent& event) override {
    return !event.is_received && event.is_request_to_share();
  }

  void handle_advertisement(const RhuneAdvertisementEvent& event) override {
    RhuneSchedulerTask* task = context_.scheduler.find(*this);
    if (task && context_.scheduler.getTaskState(*task) != RhuneTaskState::waiting_for_trigger)
      return update(*task, event);
    if (is_ranging_) return RHUNE_WARNING("Already ranging. ticket_id = %d", request.ticket);
    task = this->ensure_task();
    if (!task) return report_error(RangingStatus::task_not_spawned, RangingErrorDetail::task_not_created);
    constexpr u64 kDelay = 12'000;  // in microseconds
    const auto start = radio_time_after(kDelay);
    if (!start) {
      RHUNE_ERROR("BEVRhuneP2SInitiatorJob: Failed to convert time.");
      return report_error(RangingStatus::job_not_started, RangingErrorDetail::time_not_converted);
    }
    update_.end();
    const IoStatus status = context_.scheduler.runTask(*task, *start, 0);
    if (status == IoStatus::ok) return publish_event(RhuneJobEvent::started, 2);
    report_error(RangingStatus::task_not_spawned, RangingErrorDetail::task_not_run, static_cast<u32>(status));
  }

  void on_update_finished() override { update_.end(); }

  IoStatus stopJob() override {
    is_ranging_ = false;
    RHUNE_DEBUG("PointToShareInitiatorJob stop job. Ticket Id: %d", request.ticket);
    publish_event(RhuneJobEvent::stopped, 0);
    RhuneSchedulerTask* const task = context_.scheduler.find(*this);
    return task ? context_.scheduler.suspendTask(*task) : IoStatus::ok;
  }

  IoStatus handleRangeResult(const RangeMeasurement& measurement) override {
    const u8 session_type = measurement.radio.data[0];
    if (session_type != request.session_type) {
      RHUNE_ERROR("PTS Initiator: meas w/ bad sess type %d", session_type);
      return IoStatus::error;
    }
    const u16 status = measurement.radio.status;
    if (status == kRadioOk && begins_ranging()) publish_event(RhuneJobEvent::ranging, 1);
    forward(measurement);
    if (status == kRadioYielded) RHUNE_DEBUG("Yielding (Skipping cycle) Ticket: %u", request.ticket);
    if (status == kRadioOk || status == kRadioYielded || status == kRadioNoSignal) return IoStatus::ok;
    RHUNE_ERROR("Range Result Event Error: %d", status);
    return IoStatus::error;
  }
  IoStatus handleRangeComplete(const RhunePacketRecord& event) override {
    return report_end(event, "PTS Init");
  }

  IoStatus handleMSFComplete(const RhunePacketRecord& event, u64) override {
    if (event.status == kRadioOk && begins_ranging()) publish_event(RhuneJobEvent::ranging, 0);
    return IoStatus::ok;
  }

 private:
  // Schedules an update of the session after an advertisement. There can be only one scheduled update at a time.
  void update(const RhuneSchedulerTask& task, const RhuneAdvertisementEvent& event) {
    if (update_.is_pending()) return;
    if (sendScheduleUAPCommand(context_.delegate, context_.radio, event, task.id)) return update_.begin();
    report({.status = RangingStatus::update_not_scheduled, .arguments = {task.id}});
  }
  void report_error(RangingStatus status, RangingErrorDetail detail, s64 argument = 0) {
    report({.status = status, .detail = detail, .arguments = {request.ticket, argument}});
  }

  SessionUpdate update_;
};

constinit JobPool<BEVRhuneP2SInitiatorJob, 1> initiator_jobs;
}  // namespace

JOB_KIND(share_initiator, initiator_jobs);
