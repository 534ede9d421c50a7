// One session with one other device that follows the FiRa standard.
#include "hub/ranging/jobs/kinds.h"
#include "hub/ranging/log.h"

namespace {
class BEVRhuneFiraJob final : public BEVRhuneJob {
 public:
  using BEVRhuneJob::BEVRhuneJob;

  IoStatus startJob(const RangingTrigger& trigger) override {
    if (trigger.timebase != RangingTrigger::kRadioTimebase) {
      RHUNE_ERROR("#fira trigger command bad timebase.");
      return IoStatus::error;
    }
    if (is_ranging_) return IoStatus::ok;
    if (!task()) {
      RHUNE_ERROR("#fira failed to init task for ticket id: %d", request.ticket);
      return IoStatus::error;
    }
    const IoStatus status = run(radio_time_in(trigger.offset).value_or(0), trigger.uncertainty);
    if (status != IoStatus::ok)
      report({.status = RangingStatus::job_not_started,
              .detail = RangingDetail::task_not_run,
              .arguments = {static_cast<u32>(status)},
              .has_ticket = true,
              .ticket = request.ticket});
    return status;
  }

  IoStatus handleRangeResponse(const RhunePacketRecord& response) override {
    const u32 id = RhuneRadioMessageHeader{response.header}.id;
    if (id != kRangeDisable && id != kRangeEnableFira) {
      RHUNE_ERROR("#fira Unexpected OID: %d. Ticket: %d", id, request.ticket);
      return IoStatus::error;
    }
    if (!is_known_radio_status(response.status)) {
      RHUNE_LOG("#fira unknown error code: %u", response.status);
      return IoStatus::unknown;
    }
    return id == kRangeDisable ? judge_stop(response) : started(response);
  }

  IoStatus handleRangeResult(const RangeMeasurement& measurement) override {
    const u8 session_type = measurement.radio.data[0];
    if (session_type != request.session_type) {
      RHUNE_ERROR("FU meas w/ bad ses type %d. Tkt: %d", session_type, request.ticket);
      return IoStatus::error;
    }
    const u16 status = measurement.radio.status;
    if (status == kRadioOk && !is_ranging_) {
      post(RhuneJobEvent::ranging, 1);
      is_ranging_ = true;
    }
    forward(measurement);
    switch (status) {
      case kRadioOk:
      case kRadioNothingHeard: return IoStatus::ok;
      case kRadioSyncTimeout:
      case kRadioYielded:
      case kRadioWrongSync:
        if (setting_.delegate.isLogVerbose())
          RHUNE_DEBUG("#fira no range, status %u. Ticket: %u", status, request.ticket);
        return IoStatus::ok;
      default:
        RHUNE_ERROR("#fira RngRslEvt error: 0x%04X. Tkt: %d", status, request.ticket);
        return IoStatus::error;
    }
  }

  IoStatus handleInitiatorBlockComplete(const RhunePacketRecord& event, u64 size) override {
    return forward_block(false, event, size);
  }
  IoStatus handleResponderBlockComplete(const RhunePacketRecord& event, u64 size) override {
    return forward_block(true, event, size);
  }

 private:
  IoStatus started(const RhunePacketRecord& response) {
    is_ranging_ = !response.status;
    if (response.status) {
      RHUNE_ERROR("#fira RngEnbl failed w/err %x. Tkt: %d", response.status, request.ticket);
      ignore(setting_.scheduler.cleanupCompletedTask(response.session));
    }
    return IoStatus::ok;
  }
};

constinit JobPool<BEVRhuneFiraJob, 6> pool;
}  // namespace

JOB_KIND(fira, pool);
