#include "hub/buses/periodic_interrupt.h"

#include "hub/framework/sleep.h"

namespace {
constinit IOPeriodicIntr* all = nullptr;
}

void IOPeriodicIntr::attach(RunLoop& run_loop, HMXRegisterPort& port) {
  port_ = &port;
  port.configure(HMXRegisterPort::kStreamChannel);
  source_.init<&IOPeriodicIntr::onEvent>(this);
  run_loop.addEventSource(source_);
  HMX_event_source_enable(source_);
  missing_data_timer_.init<&IOPeriodicIntr::on_missing_data_timeout>(this);
  run_loop.addEventSource(missing_data_timer_);
  next_ = std::exchange(all, this);
}

void IOPeriodicIntr::arm(HMXSequence sequence, u32 frames, u32 trigger) {
  disarm();
  sequence_ = sequence;
  port_->startTriggered(HMXRegisterPort::kStreamChannel, sequence, frames, source_, trigger);
  is_armed_ = true;
  collected_ = 1;
}

void IOPeriodicIntr::disarm() {
  if (!is_armed_) return;
  port_->stop(HMXRegisterPort::kStreamChannel);
  source_.clear();
  is_armed_ = false;
}

void IOPeriodicIntr::set_frames_per_interrupt(u32 frames) {
  if (!is_armed_ || std::exchange(collected_, frames) == frames) return;
  port_->set_frames_per_interrupt(HMXRegisterPort::kStreamChannel, frames);
}

bool IOPeriodicIntr::pop_frame(std::span<std::byte> frame, u64& time) {
  const bool is_there = is_armed_ && port_->fetchResult(sequence_, frame, &time);
  has_frames_ |= is_there;
  return is_there;
}

IoStatus IOPeriodicIntr::read_registers(HMXRegisterPort& port, u32 number, std::span<std::byte> out) {
  const bool removes_samples =
      is_armed_ && ((sequence_[0].address() - number) & port.configuration.register_bits()) < out.size();
  if (removes_samples) {
    handler_(context_);
    disarm();
  }
  const IoStatus status = HMX_register_read(port, number, out);
  if (removes_samples) restart_(context_);
  return status;
}

void IOPeriodicIntr::onEvent() {
  if (!is_armed_) return;
  has_woken_core_ = HMX_core_has_slept();
  if (has_woken_core_) read_other_sensors_early();
  has_frames_ = false;
  if (handler_(context_)) port_->recover(HMXRegisterPort::kStreamChannel);
  if (!has_frames_) return;
  restarts_ = 0;
  restart_missing_data_timer();
}

void IOPeriodicIntr::read_other_sensors_early() {
  for (IOPeriodicIntr* other = all; other; other = other->next_) {
    if (other != this && other->collected_ != 1) other->source_.signal();
  }
}

void IOPeriodicIntr::set_expected_period(u64 period) {
  if (std::exchange(period_, period) == period) return;  // repeated requests must not delay the recovery
  if (period) return restart_missing_data_timer();
  restarts_ = 0;
  missing_data_timer_.stop();
}

// Restarts the chip if no data arrives. If the chip stays silent, it is restarted at increasing intervals.
void IOPeriodicIntr::restart_missing_data_timer() {
  constexpr u64 kTolerance = 200'000;
  constexpr u32 kTriesEach = 4, kMaxDoublings = 5;
  const u32 doublings = std::min(restarts_ / kTriesEach, kMaxDoublings);
  if (period_) missing_data_timer_.signal_after((kTolerance + 2 * period_) << doublings);
}

void IOPeriodicIntr::on_missing_data_timeout() {
  ++restarts_;
  restart_missing_data_timer();
  restart_(context_);
}
