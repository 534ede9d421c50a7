// Service "systick": clock for services with periodic work. While a sensor delivers its samples in sufficiently
// frequent batches, the clocks tick together with the batches, so that the core wakes only once for all of them.
// Otherwise, or when the sensor stops, each client uses a timer.
//
//   tick_.init<&Player::play>(this);
//   run_loop.addEventSource(tick_);
//   tick_.start(20'000);
#pragma once
#include "common/list.h"
#include "hub/framework/services/service.h"

enum SystickPauseReason : u32 { kSensorsSuspended, kHostTestMode = 2 };  // bit numbers

class SystickWatchdogClient : public Link<SystickWatchdogClient> {
 public:
  // `ignored_pauses` has a bit for each pause reason that does not stop this clock.
  constexpr explicit SystickWatchdogClient(RunLoopEventSource& ticked, u32 ignored_pauses)
      : ticked_(ticked), ignored_pauses_(ignored_pauses) {}

  // These functions must be called on the run loop of "systick".
  void attach(RunLoop& run_loop);
  void activate(u64 period, u32 batch_period);
  void deactivate();
  void setWatchdog(bool on);  // with a watchdog, the image stops if the clock no longer ticks
  void setRunning(bool on);   // pauses or resumes an active clock
  void set_pause_reasons(u32 reasons) { setRunning(!(reasons & ~ignored_pauses_)); }
  // Interval of the sensor's batches; 0: the sensor does not deliver batches.
  void setInterval(u32 batch_period);
  void sampleSeen(u64 time);  // called for each batch of the sensor
  void tick(u64 time);

 private:
  void on_timer();
  [[noreturn]] void abort_on_timeout();
  void set_synchronised_to_sensor(bool on);
  void scheduleFrom(u64 time);
  void update_timers();
  void update_watchdog();
  bool is_ticking() const { return is_active_ && is_running_; }
  // Returns whether the sensor's batches are frequent enough for this clock.
  bool has_frequent_batches() const { return batch_period_ && batch_period_ <= period_; }

  RunLoopEventSource& ticked_;
  const u32 ignored_pauses_;
  TimerRunLoopEventSource timer_{}, watchdog_{};
  u64 period_ = 0, deadline_ = 0;  // in microseconds
  u32 batch_period_ = 0;
  bool is_active_ = false, is_running_ = true, has_watchdog_ = false;
  bool follows_sensor_ = false, ticks_with_next_sample_ = false;
};

// An event source that is signalled regularly.
class SystickTimerSource : public RunLoopEventSource {
 public:
  constexpr explicit SystickTimerSource(u32 ignored_pauses = 0)
      : RunLoopEventSource{}, client_(*this, ignored_pauses) {}

  void start(u64 period);
  void stop();

 private:
  SystickWatchdogClient client_;
  bool is_attached_ = false;
};

class SystickService final : public HMXService {
 public:
  void systemReady(RunLoop& main) override;
  void notify(const Notification& notification) override;
  void handleNotification(const Notification& notification) override;

  void pause(bool run, SystickPauseReason reason);  // can be called from any thread
  void attach(SystickWatchdogClient& client);
  u32 batch_period() const;  // returns the accelerometer's batch period; the clocks tick with its batches

  bool has_watchdogs = false;  // the image stops if a clock no longer ticks, for diagnosis

 private:
  void pause_clients();

  ServiceRecord* sensor_ = nullptr;
  List<SystickWatchdogClient, SystickWatchdogClient> clients_;
  u32 paused_ = 0;  // reasons for the current pause, with a bit for each
};

SystickService& HMX_systick_service();  // stops the image if the service does not exist
