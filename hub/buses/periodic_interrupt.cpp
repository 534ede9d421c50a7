#include "hub/buses/periodic_interrupt.h"

void IOPeriodicIntr::attach(RunLoop& run_loop, HMXRegisterPort& port) {
  port_ = &port;
  port.configure(HMXRegisterPort::kStream);
  source_.init<&IOPeriodicIntr::onEvent>(this);
  run_loop.addEventSource(source_);
  source_.enable();
}

void IOPeriodicIntr::arm(HMXSequence sequence, u32 frames, u32 trigger) {
  disarm();
  sequence_ = sequence;
  port_->startTriggered(HMXRegisterPort::kStream, sequence, frames, source_, trigger);
  is_armed_ = true;
}

void IOPeriodicIntr::disarm() {
  if (!is_armed_) return;
  port_->stop(HMXRegisterPort::kStream);
  source_.clear();
  is_armed_ = false;
}

void IOPeriodicIntr::collect(u32 frames) {
  if (is_armed_) port_->collect(HMXRegisterPort::kStream, frames);
}

bool IOPeriodicIntr::fetch(std::span<std::byte> frame, u64& time) {
  return is_armed_ && port_->fetchResult(sequence_, frame, &time);
}

void IOPeriodicIntr::onEvent() {
  if (is_armed_ && handler_(context_)) port_->recover(HMXRegisterPort::kStream);
}
