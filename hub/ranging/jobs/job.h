// A job executes a ranging request of the host: it decides when its session starts on the radio, evaluates the radio's
// messages about the session, and reports to the host. Each kind of job has a file of its own, which registers it in
// kinds.h.
#pragma once
#include <optional>

#include "hub/ranging/jobs/advertisement.h"
#include "hub/ranging/supervisor/scheduler.h"

// The objects that all jobs use.
struct JobContext {
  RhuneScheduler& scheduler;
  RhuneServiceHandle& radio;
  RhuneSupervisorDelegate& delegate;
};

// An event of this device's Bluetooth connection to another device, reported by the Bluetooth controller.
struct [[gnu::packed]] BluetoothConnectionEvent {
  u64 time;  // in ticks of the hub
  u8 unused;
  u16 counter;
};

class BEVRhuneJob {
 public:
  BEVRhuneJob(const ServiceRequest& request, const JobContext& context);
  BEVRhuneJob(const BEVRhuneJob&) = delete;
  // Destroys the job. The radio still ends the session properly, but its messages are no longer passed to a job.
  virtual ~BEVRhuneJob();

  // These functions execute commands of the host.
  virtual IoStatus startJob(const RangingTrigger&) { return IoStatus::not_found; }
  virtual IoStatus stopJob();
  virtual IoStatus updateSessionData(const SessionData&) { return IoStatus::unsupported; }
  virtual IoStatus throttleSubrate(u8) { return IoStatus::not_found; }
  virtual void report_statistics(u8 /*reason*/) {}
  virtual void allowlistDidChange() {}
  bool shouldDestructOnApSleep() const;
  // Called when the host has woken up. If it has missed events, sends the latest of them again.
  virtual void resend_missed_event();

  // These functions handle messages of the radio about the job's session.
  virtual IoStatus handleRangeResponse(const RhunePacketRecord& response);
  virtual IoStatus handleRangeResult(const RangeMeasurement&) { return IoStatus::ok; }
  // Handles the end of a session. Its task is deleted afterwards. If the end was postponed, the task may not exist.
  virtual IoStatus handleRangeComplete(const RhunePacketRecord& event) = 0;
  virtual IoStatus handleSSFComplete(const RhunePacketRecord&, u64) { return IoStatus::ok; }
  virtual IoStatus handleMSFComplete(const RhunePacketRecord&, u64) { return IoStatus::ok; }
  virtual IoStatus handleInitiatorBlockComplete(const RhunePacketRecord&, u64) { return IoStatus::ok; }
  virtual IoStatus handleResponderBlockComplete(const RhunePacketRecord&, u64) { return IoStatus::ok; }

  virtual void on_update_finished() {}
  // Handles the radio's message that a session update has ended. A job requests an update when an advertisement arrives
  // while its session is running. Returns whether this job had requested the update.
  virtual bool handle_update_complete(const RhunePacketRecord&) { return false; }
  virtual IoStatus handle_subrate_event(const RhunePacketRecord&) { return IoStatus::not_found; }

  // Called when a session has ended, but the host is not notified, because the job continues with another session.
  // `reason` is a RadioStatus.
  void postpone_end(u16 reason) { postponed_end_ = reason; }
  // Called when the radio has refused a command. Notifies the host of a postponed end if the job has no session left.
  void report_postponed_end(u16 session);

  // The scheduler calls the following functions.
  virtual void taskInvalidated(RhuneSchedulerTask&) { is_ranging_ = false; }  // the task will be deleted
  void onTaskRunning(RhuneSchedulerTask&) { postponed_end_.reset(); }  // the radio has started the session
  // Called when the radio has restarted, and will therefore not report the end of the task's session.
  virtual void on_session_lost(RhuneSchedulerTask&) {
    publish_event(RhuneJobEvent::ended, RhuneJobEvent::other);
  }
  // Called when the radio has accepted the command to stop the session, or when the session could not start. The task
  // still exists.
  virtual void onTaskStopped(RhuneSchedulerTask&) { is_ranging_ = false; }

  // These functions handle events of the Bluetooth controller. If several jobs wait for an advertisement, it is passed
  // to the job that has waited longest.
  virtual bool accepts_advertisement(const RhuneAdvertisementEvent&) { return false; }
  virtual u64 last_advertisement_time() const { return 0; }
  virtual void handle_advertisement(const RhuneAdvertisementEvent&) {}
  virtual bool requiresBluetoothConnectionEventTrigger() const { return false; }
  // Returns whether the job starts with this event. Otherwise, the next waiting job receives it.
  virtual bool handleBluetoothConnectionEvent(const BluetoothConnectionEvent&) { return false; }

  virtual bool isRanging() const { return is_ranging_; }

  const ServiceRequest request;

 protected:
  RhuneSchedulerTask* ensure_task();         // creates a task if the job has none; null: all tasks are in use
  IoStatus run(u64 start, u32 uncertainty);  // runs the job's task, and reports the start to the host
  std::optional<u64> radio_time_after(u64 microseconds);
  bool should_keep_ranging() const;  // whether the session is active and has not been requested to stop

  // Sets `is_ranging_` after a successful measurement, and returns whether it is the first one of the session. Ignores
  // the last measurements of a session that has been requested to stop.
  bool begins_ranging();

  // These functions are used by several kinds of jobs to handle the radio's messages. `log_prefix` identifies the job's
  // kind in the log. check_stop_response() reports an error to the host if the radio refuses to stop.
  IoStatus check_stop_response(const RhunePacketRecord& response);
  IoStatus check_measurement(u16 status, const char* log_prefix) const;
  // These functions report to the host why a session has ended. report_standard_end() is for FiRa sessions: they have
  // more reasons, and unknown reasons are rejected.
  IoStatus report_end(const RhunePacketRecord& event, const char* log_prefix);
  IoStatus report_standard_end(const RhunePacketRecord& event, const char* log_prefix);
  void publish_event(RhuneJobEvent::Event event, u8 reason);
  void forward(RangeMeasurement measurement);
  // Sends a block of measurements to the host. The block's time is converted from the radio's clock.
  IoStatus forward_ranging_block(bool is_responder, const RhunePacketRecord& event, u64 size);
  // Removes the task of a session that the radio has refused.
  IoStatus remove_rejected_session(u16 session, const char* message);
  void publish(HostReportKind kind, const auto&... parts) {
    context_.delegate.publishReport(HMX_get_time(), RhuneHostReport::of(kind, parts...));
  }
  // Reports an error to the host. report_and_log() also writes the record to the log.
  void report(const RhuneErrorRecord& error) { publish(HostReportKind::error, error); }
  void report_and_log(const RhuneErrorRecord& error) { context_.delegate.reportError(error); }

  const JobContext context_;
  bool is_ranging_ = false;
  // The radio's reason for the end of the last session, if the host has not been notified of it yet.
  std::optional<u16> postponed_end_;

 private:
  u32 coexistence_ticket_ = BasebandCoexState::kNoTicket;
  std::optional<RhuneJobEvent> missed_event_;
};
