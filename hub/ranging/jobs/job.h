// A job is what the host asked for with a service request: it decides when its session with the radio starts, judges what
// the radio says about it, and tells the host. Each kind of job has a file of its own, which takes its place in kinds.h.
#pragma once
#include <optional>

#include "hub/ranging/jobs/advertisement.h"
#include "hub/ranging/supervisor/scheduler.h"

// What all jobs work with.
struct JobSetting {
  RhuneScheduler& scheduler;
  RhuneServiceHandle& radio;
  RhuneSupervisorDelegate& delegate;
};

// Of the Bluetooth controller: a moment of its connection to another device.
struct [[gnu::packed]] BluetoothConnectionEvent {
  u64 time;  // ticks of the hub
  u8 unused;
  u16 counter;
};

class BEVRhuneJob {
 public:
  BEVRhuneJob(const ServiceRequest& request, const JobSetting& setting);
  BEVRhuneJob(const BEVRhuneJob&) = delete;
  virtual ~BEVRhuneJob();  // the radio's session ends by itself, and nobody hears of it any more

  // From the host.
  virtual IoStatus startJob(const RangingTrigger&) { return IoStatus::not_found; }
  virtual IoStatus stopJob();
  virtual IoStatus updateSessionData(const SessionData&) { return IoStatus::unsupported; }
  virtual IoStatus clearSessionData() { return IoStatus::unsupported; }
  virtual IoStatus throttleSubrate(u8) { return IoStatus::not_found; }
  virtual void report_statistics(u8 /*reason*/) {}
  virtual void allowlistDidChange() {}
  bool shouldDestructOnApSleep() const;
  void tell_missed_event();  // the newest one, after the host has slept

  // From the radio, about the job's session.
  virtual IoStatus handleRangeResponse(const RhunePacketRecord& response);
  virtual IoStatus handleRangeResult(const RangeMeasurement&) { return IoStatus::ok; }
  virtual IoStatus handleRangeComplete(const RhunePacketRecord& event) = 0;
  virtual IoStatus handleSSFComplete(const RhunePacketRecord&, u64) { return IoStatus::ok; }
  virtual IoStatus handleMSFComplete(const RhunePacketRecord&, u64) { return IoStatus::ok; }
  virtual IoStatus handleInitiatorBlockComplete(const RhunePacketRecord&, u64) { return IoStatus::ok; }
  virtual IoStatus handleResponderBlockComplete(const RhunePacketRecord&, u64) { return IoStatus::ok; }

  virtual void update_finished() {}
  virtual void handle_update_response(const RhunePacketRecord&) {}
  virtual bool handle_update_complete(const RhunePacketRecord&) { return false; }  // whether it had one
  virtual IoStatus handle_subrate_response(const RhunePacketRecord&) { return IoStatus::not_found; }
  virtual IoStatus handle_subrate_event(const RhunePacketRecord&) { return IoStatus::not_found; }

  // From the scheduler.
  virtual void taskInvalidated(RhuneSchedulerTask&) { is_ranging_ = false; }  // the session is over
  virtual void onTaskRunning(RhuneSchedulerTask&) {}
  virtual void onTaskStopped(RhuneSchedulerTask&) { is_ranging_ = false; }  // or it has never begun

  // From the Bluetooth controller.
  // Of all that want an advertisement, the one gets it that has waited for the longest time.
  virtual bool takes_advertisement(const RhuneAdvertisementEvent&) { return false; }
  virtual u64 last_activity() const { return 0; }
  virtual void handle_advertisement(const RhuneAdvertisementEvent&) {}
  virtual bool requiresBluetoothConnectionEventTrigger() const { return false; }
  // Whether it starts with this one. The next job that waits gets it otherwise.
  virtual bool handleBluetoothConnectionEvent(const BluetoothConnectionEvent&) { return false; }

  virtual bool isRanging() const { return is_ranging_; }

  const ServiceRequest request;

 protected:
  RhuneSchedulerTask* task();                // makes one if there is none; null: all are taken
  IoStatus run(u64 start, u32 uncertainty);  // the task that it has, and tells the host
  std::optional<u64> radio_time_in(u64 microseconds);
  bool ranges_on() const;  // and nobody has asked the radio to stop

  // What the radio says, for kinds that see it alike; the mark is the kind's in the log.
  IoStatus judge_stop(const RhunePacketRecord& response);  // tells the host if the radio refuses to stop
  IoStatus judge_measurement(u16 status, const char* mark) const;
  // Why a session has ended, as the host knows it. Standard sessions know more reasons, and no new ones.
  IoStatus end_session(const RhunePacketRecord& event, const char* mark);
  IoStatus end_standard_session(const RhunePacketRecord& event, const char* mark);
  void post(RhuneJobEvent::Event event, u8 reason);
  void forward(RangeMeasurement measurement);
  // Of a block of measurements, whose time stands in the radio's clock.
  IoStatus forward_block(bool is_responder, const RhunePacketRecord& event, u64 size);
  IoStatus clean_up(u16 session, const char* complaint);  // which the radio has refused
  void publish(HostReportKind kind, const auto&... parts) {
    setting_.delegate.publishReport(HMX_get_time(), RhuneHostReport::of(kind, parts...));
  }
  void report(const RhuneErrorRecord& error) { setting_.delegate.reportError(error); }

  const JobSetting setting_;
  bool is_ranging_ = false;

 private:
  u32 coexistence_ticket_ = BasebandCoexState::kNoTicket;
  std::optional<RhuneJobEvent> missed_event_;
};
