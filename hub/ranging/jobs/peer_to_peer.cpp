// A ranging session with a device that the host identifies by its address. The session starts at a given time, or with
// an event of the Bluetooth connection that both devices observe.
#include <cstdlib>

#include "common/durations.h"
#include "hub/ranging/jobs/kinds.h"
#include "hub/ranging/log.h"

namespace {
class BEVRhuneP2PJob final : public BEVRhuneJob {
 public:
  BEVRhuneP2PJob(const ServiceRequest& request, const JobContext& context) : BEVRhuneJob(request, context) {
    RHUNE_LOG("BEVRhuneP2PJob Init. Ticket Id: %d", request.ticket);
    ensure_task();  // reserves a session of the radio, so that one is free when the job starts
  }
  ~BEVRhuneP2PJob() override { RHUNE_DEBUG("BEVRhuneP2PJob destructor. Ticket Id: %d", request.ticket); }

  IoStatus startJob(const RangingTrigger& trigger) override {
    RHUNE_DEBUG("BEVRhuneP2PJob startJob");
    if (trigger.timebase != RangingTrigger::kRadioTimebase) {
      RHUNE_ERROR("BEVRhuneP2PJob trigger command timebase must be Rhune");
      return IoStatus::error;
    }
    if (should_keep_ranging()) return IoStatus::ok;
    RhuneSchedulerTask* const task = this->ensure_task();
    if (!task) {
      RHUNE_ERROR("Failed to init task for ticket id: %d", request.ticket);
      return IoStatus::error;
    }
    if (trigger.on_connection_event) {
      armed_ = trigger;
      return IoStatus::ok;
    }
    set_peer_address(*task, trigger.peer);
    if (const auto start = radio_time_after(trigger.offset)) return run(*start, trigger.uncertainty);
    RHUNE_ERROR("BEVRhuneP2PJob: Failed to convert time.");
    report_error(RangingErrorDetail::time_not_converted);
    return run(0, 0);
  }

  bool requiresBluetoothConnectionEventTrigger() const override { return armed_.has_value(); }

  // Starts the session if it is waiting for this event. Each event is also used to compare the Bluetooth controller's
  // clock with the hub's clock.
  bool handleBluetoothConnectionEvent(const BluetoothConnectionEvent& event) override {
    const u64 time = HMX_ticks_to_us(event.time);
    check_clock_divergence(time);
    const RhuneSchedulerTask* const task = context_.scheduler.find(*this);
    if (task && context_.scheduler.getTaskState(*task) != RhuneTaskState::waiting_for_trigger) return false;
    schedule_start_after(time, event.counter);
    return true;
  }

  IoStatus stopJob() override {
    armed_.reset();
    RHUNE_DEBUG("BEVRhuneP2PJob stop job. Ticket Id: %d", request.ticket);
    const IoStatus status = BEVRhuneJob::stopJob();
    if (status == IoStatus::ok) publish_event(RhuneJobEvent::stopped, 0);
    if (status == IoStatus::not_found) RHUNE_ERROR("stopJob called, but no task exists.");
    return status;
  }

  void taskInvalidated(RhuneSchedulerTask& task) override {
    RHUNE_DEBUG("UserTriggeredJob task invalidated. Task id: %d", task.id);
    is_ranging_ = false;
  }

  IoStatus handleRangeResponse(const RhunePacketRecord& response) override {
    if (response.id() == kEnablePeerToPeerRanging && !response.status) {
      publish_event(RhuneJobEvent::ranging, 2);
      is_ranging_ = true;
    }
    return BEVRhuneJob::handleRangeResponse(response);
  }

  IoStatus handleRangeResult(const RangeMeasurement& measurement) override {
    forward(measurement);
    const u16 status = measurement.radio.status;
    switch (status) {
      case kRadioOk: return IoStatus::ok;
      case kRadioYielded:
        RHUNE_DEBUG("Yielding (Skipping cycle) Ticket: %u", request.ticket);
        return IoStatus::ok;
      case kRadioNoSignal: RHUNE_DEBUG("Missed ranging cycle"); return IoStatus::ok;
      default: RHUNE_ERROR("Range Result Event Error: 0x%x", status); return IoStatus::error;
    }
  }

  IoStatus handleRangeComplete(const RhunePacketRecord& event) override {
    if (const RhuneSchedulerTask* const task = context_.scheduler.find(*this)) disarm(*task);
    return report_end(event, "P2P");
  }
  void on_session_lost(RhuneSchedulerTask& task) override {
    disarm(task);
    BEVRhuneJob::on_session_lost(task);
  }

 private:
  // Called at the end of a session. After a stop, `armed_` belongs to a new start, which the host has requested before
  // the end of this session.
  void disarm(const RhuneSchedulerTask& ended) {
    if (ended.is_wanted()) armed_.reset();
  }
  static void set_peer_address(RhuneSchedulerTask& task, u64 address) {
    RHUNE_DEBUG("P2P: setting base addr to: 0x%llx", to_long_long(address));
    task.set_peer_address(address);
  }
  void report_error(RangingErrorDetail detail, s64 argument = 0) {
    report({.status = RangingStatus::job_not_started,
            .detail = detail,
            .arguments = {request.ticket, argument}});
  }

  u64 events_until_start(u64 interval) const {
    return interval ? armed_->offset / kMillisecond / interval : 0;
  }

  // Starts the session at a future connection event of the Bluetooth connection, and reports the event's number to the
  // host for the other device. If the start fails, the next connection event causes a new attempt and a new report.
  void schedule_start_after(u64 time, u16 last_counter) {
    // ensure_task() creates a new task if the radio has refused the previous one.
    RhuneSchedulerTask* const task = this->ensure_task();
    if (!task) return report_error(RangingErrorDetail::task_not_run);
    const u64 counter = last_counter + events_until_start(armed_->connection_interval);
    if (counter > 0xFFFF) {
      RHUNE_ERROR("Offset too long. Results in invalid EC: %lld", static_cast<long long>(counter));
      return report_error(RangingErrorDetail::invalid_event_counter, static_cast<s64>(counter));
    }
    RHUNE_LOG("Future EC: %hu. Start in %lld ms", static_cast<u16>(counter),
              static_cast<long long>(armed_->offset / kMillisecond));
    schedule_start_at(*task, time, static_cast<u16>(counter));
  }
  void schedule_start_at(RhuneSchedulerTask& task, u64 time, u16 counter) {
    u64 ticks;
    if (!context_.delegate.b_to_a_time(RangingClock::bluetooth, RangingClock::radio, time, ticks)) {
      RHUNE_ERROR("BEVRhuneP2PJob: Failed to convert time #EC.");
      return report_error(RangingErrorDetail::time_not_converted);
    }
    publish(HostReportKind::connection_event,
            FutureConnectionEvent{.ticket = request.ticket, .counter = counter});
    set_peer_address(task, armed_->peer);
    const double offset = static_cast<double>(armed_->offset) - armed_->uncertainty / 2;
    const s64 start = static_cast<s64>(ticks) + to_radio_ticks(offset);
    if (run(static_cast<u64>(start), armed_->uncertainty) == IoStatus::ok) return;
    RHUNE_ERROR("Failed to runTask for ticket id: %d", request.ticket);
    report_error(RangingErrorDetail::task_not_run);
  }

  // Compares the Bluetooth controller's clock with the hub's clock. Only a lasting difference is logged, because events
  // may arrive late.
  void check_clock_divergence(u64 time) {
    constexpr u64 kWindow = 1'000'000, kMax = 3'000;
    const u64 now = HMX_get_time();
    const u64 difference = time > now ? time - now : now - time;
    if (!window_start_) {
      window_start_ = now;
      smallest_ = difference;
      return;
    }
    smallest_ = std::min(smallest_, difference);
    if (now - window_start_ < kWindow) return;
    if (smallest_ > kMax) RHUNE_ERROR("BT and BEV clocks diverge by %llu us", to_long_long(smallest_));
    window_start_ = 0;
  }

  std::optional<RangingTrigger> armed_;  // the trigger, while the job waits for a connection event
  u64 window_start_ = 0, smallest_ = 0;
};

constinit JobPool<BEVRhuneP2PJob, 3> peer_to_peer_jobs;
}  // namespace

JOB_KIND(peer_to_peer, peer_to_peer_jobs);
