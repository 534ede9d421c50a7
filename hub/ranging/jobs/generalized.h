// A ranging session with one other device, which starts with a Bluetooth advertisement of either device. It transmits
// data of the host, measures less often at the host's request, and is restarted after errors.
#pragma once
#include <optional>

#include "hub/ranging/jobs/job.h"

class BEVGeneralizedRangingJob final : public BEVRhuneJob {
 public:
  BEVGeneralizedRangingJob(const ServiceRequest& request, const JobContext& context);
  ~BEVGeneralizedRangingJob() override;

  // These functions execute commands of the host.
  IoStatus startJob(const RangingTrigger& trigger) override;
  IoStatus stopJob() override;
  IoStatus updateSessionData(const SessionData& data) override;
  IoStatus throttleSubrate(u8 subrate) override;
  void resend_missed_event() override;
  bool isRanging() const override { return state_ == State::starting || state_ == State::running; }

  // These functions handle events of the Bluetooth controller.
  u64 last_advertisement_time() const override { return last_activity_; }  // time of the last advertisement
  bool accepts_advertisement(const RhuneAdvertisementEvent& event) override;
  void handle_advertisement(const RhuneAdvertisementEvent& event) override;
  bool requiresBluetoothConnectionEventTrigger() const override;
  bool handleBluetoothConnectionEvent(const BluetoothConnectionEvent&) override;

  // These functions handle messages of the radio.
  IoStatus handleRangeResponse(const RhunePacketRecord& response) override;
  IoStatus handleRangeResult(const RangeMeasurement& measurement) override;
  IoStatus handleRangeComplete(const RhunePacketRecord& event) override;
  IoStatus handleSSFComplete(const RhunePacketRecord& event, u64) override;
  IoStatus handleMSFComplete(const RhunePacketRecord& event, u64) override {
    return handle_cycle_end(event, 35, event.status == kRadioOk);
  }
  bool handle_update_complete(const RhunePacketRecord& event) override;
  IoStatus handle_subrate_event(const RhunePacketRecord& event) override;
  void taskInvalidated(RhuneSchedulerTask& task) override;
  void on_session_lost(RhuneSchedulerTask& task) override;
  // Only handles a session that could not start. The radio reports the end of a running session by a further event.
  void onTaskStopped(RhuneSchedulerTask&) override {
    if (state_ == State::starting) state_ = State::waiting_for_trigger;
  }

 private:
  enum class State : u8 { waiting_for_trigger, starting, running, stopping, stopped };
  const char* state_name() const {
    constexpr const char* kNames[] = {"WaitingTrigger", "Starting", "Running", "Stopping", "Stopped"};
    return kNames[static_cast<u32>(state_)];
  }
  // The reason for starting another session after the current one.
  enum class NextSession : u8 {
    none,
    requested,  // the host has started the job again while it was stopping
    restart,    // the job has stopped the session only to restart it; the host is not notified
  };
  enum class SubrateEvent : u8 { changed = 0, refused = 1, resumed = 2 };

  // If `request.trigger` is kNoAdvertisement, the job ignores advertisements. If `request.kind` is kNoFurtherUpdates,
  // they start the session, but do not update it later.
  static constexpr u8 kNoAdvertisement = 4, kNoFurtherUpdates = 5;

  bool is_nd_session() const { return request.session_type == kGeneralizedNDSession; }
  bool is_responder() const { return request.byte(55) == 1; }
  const char* role() const { return is_responder() ? "R" : "I"; }
  const char* log_prefix() const { return is_nd_session() ? "GR ND" : "GR"; }
  void set_source_address(RhuneSchedulerTask& task, u64 address) const;
  void set_destination_address(RhuneSchedulerTask& task, u64 address) const;
  RhuneSchedulerTask* find_task() { return context_.scheduler.find(*this); }

  // Returns why the job ignores the advertisement, as a text for the log. Returns null if the job waits for it.
  const char* reason_to_ignore(const RhuneAdvertisementEvent& event) const;
  bool is_expected_advertisement(const RhuneAdvertisementEvent& event) const;
  void answer(const RhuneAdvertisementEvent& event);
  void begin(const RhuneAdvertisementEvent& event);
  void update(const RhuneAdvertisementEvent& event);
  bool schedule_session(RhuneSchedulerTask& task, u64 start, u32 uncertainty);

  IoStatus handle_rejected_start(const RhunePacketRecord& response);
  void handle_update_response(const RhunePacketRecord& response);
  IoStatus handle_subrate_response(const RhunePacketRecord& response);
  // Stops the session. If this succeeds, `state_` is `stopped`, or `stopping` until the radio has stopped the session.
  IoStatus stop_session();
  void end_session();
  void report_end() {
    wanted_subrate_ = 0;  // the next session begins at the full rate
    publish_event(RhuneJobEvent::ended, RhuneJobEvent::completed);
  }
  IoStatus scheduleRestart(const char* reason);
  IoStatus finalizeRestart();
  void restore_subrate();
  void report_failed_update(const char* source, u16 status);  // `source` is for the log
  IoStatus handle_cycle_end(const RhunePacketRecord& event, u32 interval_at, bool has_interval);
  IoStatus clearSessionData() {
    return updateSessionData({.ticket = request.ticket, .length = 0, .data = {}});
  }
  void publish_subrate(SubrateEvent event_type, const auto&... details) {
    reported_subrate_ = context_.delegate.is_host_awake() ? std::optional(subrate_) : std::nullopt;
    publish(HostReportKind::subrate, request.ticket, interval_.value_or(0), subrate_, event_type, details...);
  }
  // Reports the current subrate, unless the last report contained it, or the radio is about to change it.
  void report_subrate() {
    if (!subrate_update_.has_begun() && reported_subrate_ != subrate_) publish_subrate(SubrateEvent::resumed);
  }
  void report_error(RangingStatus status, RangingErrorDetail detail, s64 argument = 0) {
    report({.status = status, .detail = detail, .arguments = {request.ticket, argument}});
  }

  State state_ = State::stopped;
  std::optional<RangingTrigger> trigger_;
  std::optional<u64> own_address_;
  std::optional<u16> interval_;  // in milliseconds
  u64 last_activity_ = 1, last_data_ = 0, missed_cycles_ = 0;
  NextSession next_session_ = NextSession::none;
  SessionUpdate update_;

  // The host can request a subrate, so that the session measures less often. Each session begins at the full rate (0).
  u8 subrate_ = 0;         // applied by the radio
  u8 wanted_subrate_ = 0;  // requested by the host
  // The subrate in the last report to the host. Empty if the host was asleep then, or waits for the answer to a request.
  std::optional<u8> reported_subrate_ = 0;
  SessionUpdate subrate_update_;
};
