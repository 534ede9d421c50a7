// A ranging session with one other device, according to the FiRa standard.
#include "hub/ranging/jobs/kinds.h"
#include "hub/ranging/log.h"

namespace {
class BEVRhuneFiraJob final : public BEVRhuneJob {
 public:
  BEVRhuneFiraJob(const ServiceRequest& request, const JobContext& context) : BEVRhuneJob(request, context) {
    RHUNE_LOG("#fira init. Ticket Id: %d", request.ticket);
  }
  ~BEVRhuneFiraJob() override { RHUNE_DEBUG("#fira destructor. Ticket Id: %d", request.ticket); }

  IoStatus startJob(const RangingTrigger& trigger) override {
    RHUNE_DEBUG("#fira startJob");
    if (trigger.timebase != RangingTrigger::kRadioTimebase) {
      RHUNE_ERROR("#fira trigger command bad timebase.");
      return IoStatus::error;
    }
    if (should_keep_ranging()) return IoStatus::ok;
    if (!ensure_task()) {
      RHUNE_ERROR("#fira failed to init task for ticket id: %d", request.ticket);
      return IoStatus::error;
    }
    const IoStatus status = run(radio_time_after(trigger.offset).value_or(0), trigger.uncertainty);
    if (status != IoStatus::ok)
      report_and_log({.status = RangingStatus::job_not_started,
                      .detail = RangingErrorDetail::task_not_run,
                      .arguments = {static_cast<u32>(status)},
                      .has_ticket = true,
                      .ticket = request.ticket});
    return status;
  }

  IoStatus stopJob() override {
    RHUNE_LOG("#fira stopJob. Ticket: %d", request.ticket);
    return BEVRhuneJob::stopJob();
  }

  void taskInvalidated(RhuneSchedulerTask& task) override {
    RHUNE_DEBUG("#fira task invalidated. Task id: %d. Ticket: %d", task.id, request.ticket);
    is_ranging_ = false;
  }

  IoStatus handleRangeResponse(const RhunePacketRecord& response) override {
    RHUNE_LOG("#fira handleRangeResponse. Status: %d. Ticket: %d", response.status, request.ticket);
    const u32 id = response.id();
    if (id != kDisableRanging && id != kEnableFiraRanging) {
      RHUNE_ERROR("#fira Unexpected OID: %d. Ticket: %d", id, request.ticket);
      return IoStatus::error;
    }
    if (!is_known_radio_status(response.status)) {
      RHUNE_LOG("#fira unknown error code: %u", response.status);
      return IoStatus::unknown;
    }
    return id == kDisableRanging ? check_stop_response(response) : started(response);
  }

  IoStatus handleRangeResult(const RangeMeasurement& measurement) override {
    const u8 session_type = measurement.radio.data[0];
    if (session_type != request.session_type) {
      RHUNE_ERROR("FU meas w/ bad ses type %d. Tkt: %d", session_type, request.ticket);
      return IoStatus::error;
    }
    const u16 status = measurement.radio.status;
    if (status == kRadioOk && begins_ranging()) {
      RHUNE_LOG("#fira Did start ranging. Tkt: %d", request.ticket);
      publish_event(RhuneJobEvent::ranging, 1);
    }
    forward(measurement);
    return check_measurement(status, "#fira ");
  }
  IoStatus handleRangeComplete(const RhunePacketRecord& event) override {
    return report_standard_end(event, "#fira");
  }

  IoStatus handleInitiatorBlockComplete(const RhunePacketRecord& event, u64 size) override {
    return forward_ranging_block(false, event, size);
  }
  IoStatus handleResponderBlockComplete(const RhunePacketRecord& event, u64 size) override {
    return forward_ranging_block(true, event, size);
  }

 private:
  IoStatus started(const RhunePacketRecord& response) {
    is_ranging_ = !response.status;
    if (!response.status) {
      RHUNE_LOG("#fira set state = Running. Ticket: %d", request.ticket);
      return IoStatus::ok;
    }
    RHUNE_ERROR("#fira RngEnbl failed w/err %x. Tkt: %d", response.status, request.ticket);
    ignore(remove_rejected_session(response.session, "#fira Task cleanup failed"));
    return IoStatus::ok;
  }
};

constinit JobPool<BEVRhuneFiraJob, 6> fira_jobs;
}  // namespace

JOB_KIND(fira, fira_jobs);
