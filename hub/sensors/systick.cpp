#include "hub/sensors/systick.h"

#include <algorithm>

#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/services/table.h"
#include "hub/sensors/properties.h"
#include "kernel/crash.h"

// Functions of the clients, each of which has its own clock.

void SystickWatchdogClient::attach(RunLoop& run_loop) {
  timer_.init<&SystickWatchdogClient::on_timer>(this);
  watchdog_.init<&SystickWatchdogClient::abort_on_timeout>(this);
  run_loop.addEventSource(timer_);
  run_loop.addEventSource(watchdog_);
}

void SystickWatchdogClient::activate(u64 period, u32 batch_period) {
  if (!period) HMX_assert_fail(period);
  period_ = period;
  is_active_ = true;
  setInterval(batch_period);
}

void SystickWatchdogClient::deactivate() {
  is_active_ = false;
  update_timers();
}

void SystickWatchdogClient::setWatchdog(bool on) {
  has_watchdog_ = on;
  update_watchdog();
}

void SystickWatchdogClient::setRunning(bool on) {
  if (std::exchange(is_running_, on) != on) update_timers();
}

void SystickWatchdogClient::setInterval(u32 batch_period) {
  batch_period_ = batch_period;
  set_synchronised_to_sensor(has_frequent_batches());
}
void SystickWatchdogClient::set_synchronised_to_sensor(bool on) {
  follows_sensor_ = ticks_with_next_sample_ = on;
  scheduleFrom(HMX_get_time());
  update_timers();
}

// Starts or stops the client's timer. While the client follows the sensor, the timer only detects that the sensor has
// stopped.
void SystickWatchdogClient::update_timers() {
  if (!is_ticking())
    timer_.stop();
  else if (follows_sensor_)
    timer_.signal_after(2 * period_);
  else
    timer_.signal_every(period_);
  update_watchdog();
}
void SystickWatchdogClient::update_watchdog() {
  constexpr u64 kMaxSilenceTime = 2'000'000;
  if (is_ticking() && has_watchdog_)
    watchdog_.signal_after(kMaxSilenceTime);
  else
    watchdog_.stop();
}

// Sets the time of the next tick. If the clock follows a sensor, it ticks with the sensor's batches. Their intervals
// vary, so a tick may come early by up to half a batch period.
void SystickWatchdogClient::scheduleFrom(u64 time) {
  const u64 early = follows_sensor_ ? std::min<u64>(period_, batch_period_ / 2) : 0;
  deadline_ = time + period_ - early;
}

void SystickWatchdogClient::sampleSeen(u64 time) {
  if (!follows_sensor_) {
    if (!has_frequent_batches()) return;
    set_synchronised_to_sensor(true);
  }
  if (deadline_ > time && !ticks_with_next_sample_) return;
  ticks_with_next_sample_ = false;
  tick(time);
}

void SystickWatchdogClient::on_timer() {
  if (follows_sensor_) set_synchronised_to_sensor(false);
  tick(HMX_get_time());
}

void SystickWatchdogClient::tick(u64 time) {
  if (!is_ticking()) return;
  if (follows_sensor_) timer_.arm();
  if (has_watchdog_) watchdog_.arm();
  scheduleFrom(time);
  ticked_.signal();
}

void SystickWatchdogClient::abort_on_timeout() { KSQ_abort("Systick Watchog %p not pet!", this); }

// Starts the clock on the run loop of "systick", possibly after this function has returned. Ticks that arrive after
// stop() are ignored.
void SystickTimerSource::start(u64 period) {
  SystickService& systick = HMX_systick_service();
  clear();
  HMX_event_source_enable(*this);
  systick.run_loop->run([this, &systick, period] {
    if (!std::exchange(is_attached_, true)) systick.attach(client_);
    client_.activate(period, systick.batch_period());
    client_.setWatchdog(systick.has_watchdogs);
  });
}
void SystickTimerSource::stop() {
  disable();
  HMX_systick_service().run_loop->run([this] {
    if (is_attached_) client_.deactivate();
  });
}

// The service "systick", which manages the clocks of all clients.

namespace {
constinit SystickService systick;
}
SERVICE(systick, systick);

SystickService& HMX_systick_service() {
  if (!systick.record) KSQ_abort("systick service is not available");
  return systick;
}

void SystickService::systemReady(RunLoop&) {
  sensor_ = HMX_service_find_by_name("accel");
  if (endpoint)  // stops forwarding this service's reports to the host, since it publishes none
    ignore(HMX_service_unregister_data_callback(record, HMX_endpoint_forward_report, endpoint, endpoint));
}

void SystickService::attach(SystickWatchdogClient& client) {
  client.attach(*run_loop);
  client.set_pause_reasons(__atomic_load_n(&paused_, __ATOMIC_ACQUIRE));
  clients_.append(&client);
}

u32 SystickService::batch_period() const {
  u32 period = 0;
  Writer out(std::span(reinterpret_cast<u8*>(&period), sizeof period));
  ignore(HMX_service_get_property(sensor_, kBatchPeriod, out, this));
  return period;
}

void SystickService::notify(const Notification& notification) {
  if (notification.kind == Notification::general) return handleNotification(notification);
  if (notification.kind != Notification::sample_time || notification.source != sensor_) return;
  for (SystickWatchdogClient& client : clients_) client.sampleSeen(notification.as<u64>());
}

void SystickService::handleNotification(const Notification& notification) {
  if (notification.code != Notification::batch_period || notification.source != sensor_) return;
  for (SystickWatchdogClient& client : clients_) client.setInterval(notification.as<u32>());
}

void SystickService::pause(bool run, SystickPauseReason reason) {
  const u32 bit = 1u << reason;
  if (run)
    __atomic_fetch_and(&paused_, ~bit, __ATOMIC_ACQ_REL);
  else
    __atomic_fetch_or(&paused_, bit, __ATOMIC_ACQ_REL);
  run_loop->run([this] { pause_clients(); });
}
void SystickService::pause_clients() {
  const u32 reasons = __atomic_load_n(&paused_, __ATOMIC_ACQUIRE);
  for (SystickWatchdogClient& client : clients_) client.set_pause_reasons(reasons);
}
