#include "hub/links/baseband/uart_stream.h"

#include <utility>

#include "hub/links/baseband/trace.h"
#include "kernel/core/context.h"
#include "kernel/power/power.h"

void UartStream::init(RunLoop& run_loop, UartStreamClient& client) {
  client_ = &client;
  transmit_.init<&UartStream::transmit>(this);
  receive_.init<&UartStream::receive>(this);
  for (RunLoopEventSource* const source : {&transmit_, &receive_}) run_loop.addEventSource(*source);
  device.set_event_source(UartDevice::kDataTransmitted, transmit_);
  device.set_event_source(UartDevice::kDataReceived, receive_);
  device.setLinkPower(true);
  device.init();
  device.setLinkPower(false);
}

IoStatus UartStream::setProperty(u32 key, u32 value) {
  switch (key) {
    case kUartBaudRate:
      if (!value) return IoStatus::bad_argument;
      configure(value, 1);
      return IoStatus::ok;
    case kPowerHoldDisabled: is_power_hold_disabled_ = value; return IoStatus::ok;
    default: return IoStatus::bad_argument;
  }
}
IoStatus UartStream::getProperty(u32 key, u32* value) const {
  switch (key) {
    case kUartBaudRate: *value = rate_; return IoStatus::ok;
    case kPowerHoldDisabled: *value = is_power_hold_disabled_; return IoStatus::ok;
    default: return IoStatus::bad_argument;
  }
}

void UartStream::request_link_power(bool on) {
  trace(BasebandStreamEvent::power, KSQ_arch_in_thread_context(), on);
  if (on && power_users_++ == 0) {
    device.setLinkPower(true);
    device.configure(rate_, option_);
  }
  if (!on && --power_users_ == 0) device.setLinkPower(false);
}

void UartStream::configure(u32 rate, u32 option) {
  rate_ = rate;
  option_ = option;
  if (!power_users_) return;
  if (transmits_.users) device.stopTransmit();
  if (receives_.users) device.stopReceive();
  device.configure(rate, option);
  if (transmits_.users) device.startTransmit();
  if (receives_.users) device.startReceive();
}

void UartStream::trace_direction_switch(const Direction& direction, bool on) const {
  trace(&direction == &receives_ ? BasebandStreamEvent::receiver_switched_on_or_off
                                 : BasebandStreamEvent::transmitter_switched_on_or_off,
        KSQ_arch_in_thread_context(), on);
}

void UartStream::open(Direction& direction, void (UartDevice::*start)()) {
  trace_direction_switch(direction, true);
  request_link_power(true);
  if (direction.users++) return;
  (device.*start)();
  direction.holds_power = !is_power_hold_disabled_;
  if (direction.holds_power) _ksq_power_hold_update(true);
}
void UartStream::close(Direction& direction, void (UartDevice::*stop)()) {
  if (!direction.users) return;
  trace_direction_switch(direction, false);
  if (--direction.users == 0) {
    (device.*stop)();
    if (std::exchange(direction.holds_power, false)) _ksq_power_hold_update(false);
  }
  request_link_power(false);
  if (!direction.users) trace(BasebandStreamEvent::statistics, &direction == &receives_ ? 2 : 1);
}

void UartStream::openReceive() { open(receives_, &UartDevice::startReceive); }
void UartStream::closeReceive() { close(receives_, &UartDevice::stopReceive); }
void UartStream::openTransmit() { open(transmits_, &UartDevice::startTransmit); }
void UartStream::closeTransmit() {
  if (is_writing_) finish(IoStatus::aborted);
  close(transmits_, &UartDevice::stopTransmit);
}

IoStatus UartStream::write(Bytes data, bool is_repeated) {
  if (std::exchange(is_writing_, true)) return IoStatus::busy;
  to_write_ = data;
  is_repeated_ = is_repeated;
  transmit_.signal();
  return IoStatus::ok;
}

void UartStream::transmit() {
  if (!is_writing_ || !transmits_.users) return;
  if (to_write_.empty()) return finish(IoStatus::ok);
  const u64 written = device.write(to_write_, is_repeated_);
  if (!is_repeated_) trace_bytes(BasebandStreamEvent::transmitted, to_write_.first(written));
  to_write_ = is_repeated_ ? to_write_.first(to_write_.size() - written) : to_write_.subspan(written);
}

void UartStream::finish(IoStatus status) {
  is_writing_ = false;
  client_->transmitComplete(status);
}

// Passes received data to the client. The client may wait for other services; this function can be called again during
// that time.
void UartStream::receive() {
  if (std::exchange(is_reading_, true)) return;
  std::byte bytes[256];
  while (receives_.users) {
    const u64 count = device.read(bytes);
    if (!count) break;
    trace_bytes(BasebandStreamEvent::received, std::span(bytes).first(count));
    client_->receive({bytes, count});
  }
  is_reading_ = false;
}
