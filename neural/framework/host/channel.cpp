#include "neural/framework/host/channel.h"

#include "kernel/core/interrupts.h"
#include "kernel/devices/interrupt_lines.h"
#include "neural/framework/host/channel_manager.h"

bool Channel::has_space() {
  const UnmeasuredInterruptGuard alone;
  return ring_.has_space();
}

bool Channel::has_message() const {
  const UnmeasuredInterruptGuard alone;
  return ring_.has_message();
}

bool Channel::send(const Message& message) {
  {
    const UnmeasuredInterruptGuard alone;
    if (!ring_.send(message)) return false;
    ++sent_;
  }
  manager_.ring_host_doorbell();
  return true;
}

std::optional<Message> Channel::receive() {
  const UnmeasuredInterruptGuard alone;
  auto message = ring_.receive();
  received_ += message.has_value();
  return message;
}

std::optional<Message> Channel::receive_without_answer() {
  const UnmeasuredInterruptGuard alone;
  auto message = ring_.receive();
  if (message) {
    ++received_;
    ring_.send({});
  }
  return message;
}

void Channel::set_listener(KSQ_interrupt_handler listener, void* argument) {
  const InterruptGuard alone;
  listener_ = listener;
  listener_argument_ = argument;
}

void Channel::set_listener(_ksq_semaphore* semaphore) {
  set_listener(semaphore ? signal_semaphore : nullptr, semaphore);
}

Channel::Statistics Channel::statistics() const {
  const UnmeasuredInterruptGuard alone;
  return {sent_, received_, ring_.next_index_to_send(), ring_.next_index_to_receive()};
}
