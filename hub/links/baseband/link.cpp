#include "hub/links/baseband/link.h"

#include <algorithm>
#include <utility>

#include "hub/links/baseband/trace.h"
#include "kernel/core/interrupts.h"

using Device = UartDevice;

void UartBasebandLink::Queue::append(UartBasebandPacket& packet) {
  packet.next = nullptr;
  *last_link_ = &packet;
  last_link_ = &packet.next;
}
void UartBasebandLink::Queue::push_front(UartBasebandPacket& packet) {
  packet.next = first_;
  if (!first_) last_link_ = &packet.next;
  first_ = &packet;
}
bool UartBasebandLink::Queue::remove(UartBasebandPacket& packet) {
  for (UartBasebandPacket** link = &first_; *link; link = &(*link)->next) {
    if (*link != &packet) continue;
    if (!packet.next) last_link_ = link;
    *link = packet.next;
    return true;
  }
  return false;
}
UartBasebandPacket* UartBasebandLink::Queue::pop() {
  UartBasebandPacket* const packet = first_;
  if (packet) remove(*packet);
  return packet;
}

void UartBasebandLink::start(RunLoop& run_loop) {
  stream_.init(run_loop, *this);
  queued_.init<&UartBasebandLink::handle_event<Event::packet_queued>>(this);
  peer_wakes_.init<&UartBasebandLink::handle_event<Event::peer_wakes>>(this);
  state_timer_.init<&UartBasebandLink::handle_event<Event::timed_out>>(this);
  transmit_timer_.init<&UartBasebandLink::continue_transmission>(this);
  for (KSQ_event_source* const source :
       std::initializer_list<KSQ_event_source*>{&queued_, &state_timer_, &transmit_timer_, &peer_wakes_})
    run_loop.addEventSource(*source);
  stream_.device.set_event_source(Device::kPeerWakes, peer_wakes_);
  if (options_ & kPowerHoldDisabled) ignore(stream_.setProperty(UartStream::kPowerHoldDisabled, true));
  enter_state(options_ & kStartsQuiesced ? State::quiesced : State::asleep);
}

void UartBasebandLink::attach(UartBasebandPacket& received, UartBasebandPacket& command,
                              const Bytes& prefix) {
  received_ = &received;
  command_ = &command;
  prefix_ = &prefix;
}

void UartBasebandLink::send(UartBasebandPacket& packet) {
  trace_bytes(BasebandLinkEvent::packet_queued, packet.frame());
  {
    const InterruptGuard off;
    queue_.append(packet);
  }
  queued_.signal();
}
void UartBasebandLink::cancel_packet(UartBasebandPacket& packet) {
  bool has_waited;
  {
    const InterruptGuard off;
    has_waited = queue_.remove(packet);
  }
  if (has_waited) packet.complete(IoStatus::aborted);
}

IoStatus UartBasebandLink::setProperty(u32 key, u32 value) {
  if (key - kWakeTimeout < kSettingCount) {
    settings_[key - kWakeTimeout] = value;
    if (key == kWakeRetries) retries_left_ = value;
    return IoStatus::ok;
  }
  if (key - kWakeAttemptCount >= kCounterCount) return stream_.setProperty(key, value);
  counters_[key - kWakeAttemptCount] = value;
  return IoStatus::ok;
}
IoStatus UartBasebandLink::getProperty(u32 key, u32* value) const {
  if (key - kWakeTimeout < kSettingCount)
    *value = settings_[key - kWakeTimeout];
  else if (key - kWakeAttemptCount < kCounterCount)
    *value = counters_[key - kWakeAttemptCount];
  else
    return stream_.getProperty(key, value);
  return IoStatus::ok;
}

void UartBasebandLink::enter_state(State state) {
  state_ = state;
  handle(Event::state_entered);
}

void UartBasebandLink::handle(Event event) {
  const State state = state_;
  const auto trace_event = [&](BasebandLinkEvent when) {
    trace(when, static_cast<u32>(state), static_cast<u32>(event), awaited_, retries_left_);
  };
  trace_event(BasebandLinkEvent::event_received);
  dispatch_event(event);
  trace_event(BasebandLinkEvent::event_handled);
}

// Passes the event to the function of the current state. Events that a state does not handle are ignored.
void UartBasebandLink::dispatch_event(Event event) {
  switch (state_) {
    case State::asleep: return handle_while_asleep(event);
    case State::waking: return handle_while_waking(event);
    case State::woken_by_peer: return handle_while_woken_by_peer(event);
    case State::awake: return handle_while_awake(event);
    case State::awake_for_peer: return handle_while_awake_for_peer(event);
    case State::going_to_sleep: return handle_while_going_to_sleep(event);
    case State::peer_going_to_sleep: return handle_while_peer_going_to_sleep(event);
    case State::quiesced: return handle_while_quiesced(event);
  }
}

void UartBasebandLink::change_state(State state) {
  awaited_ = 0;
  state_timer_.stop();
  enter_state(state);
}

void UartBasebandLink::handle_while_asleep(Event event) {
  switch (event) {
    case Event::state_entered:
      shut_down();
      stream_.device.setSubdomainPower(Device::kReceivePin, Device::PinUse::interrupt_on_rising_edge,
                                       Device::Pull::unchanged);
      [[fallthrough]];
    case Event::packet_queued:
      if (command_ && queue_.first()) enter_state(State::waking);
      break;
    case Event::peer_wakes:
      if (command_) enter_state(State::woken_by_peer);
      break;
    case Event::quiesce: enter_state(State::quiesced); break;
    default: break;
  }
}

void UartBasebandLink::handle_while_waking(Event event) {
  switch (event) {
    case Event::state_entered:
      power_on();
      count(kWakeAttemptCount);
      set_awaited_events({Event::peer_wakes, Event::wake_command_sent});
      send_command(BasebandCommand::wake, true, on_packet_sent<Event::wake_command_sent>);
      state_timer_.signal_after(setting(kWakeTimeout));
      break;
    case Event::peer_wakes:
    case Event::wake_command_sent:
      if (!complete_event(event)) break;
      count(kCompletedWakeCount);
      retries_left_ = setting(kWakeRetries);
      change_state(State::awake);
      break;
    case Event::timed_out:
      count(kWakeTimeoutCount);
      if (retries_left_)
        --retries_left_;
      else
        cancel_first_packet();
      change_state(State::asleep);
      break;
    case Event::quiesce:
      count(kQuiescedWhileWakingCount);
      retries_left_ = setting(kWakeRetries);
      change_state(State::quiesced);
      break;
    default: break;
  }
}

void UartBasebandLink::handle_while_woken_by_peer(Event event) {
  switch (event) {
    case Event::state_entered:
      count(kPeerWakeCount);
      state_timer_.signal_after(setting(kPeerWakeDelay));
      break;
    case Event::timed_out:
      power_on();
      send_command(BasebandCommand::wake, true, enter_state_when_sent<State::awake_for_peer>);
      break;
    case Event::quiesce: change_state(State::quiesced); break;
    default: break;
  }
}

void UartBasebandLink::handle_while_awake(Event event) {
  switch (event) {
    case Event::state_entered: idle_deadline_ = HMX_get_time() + setting(kAwakeWindow); [[fallthrough]];
    case Event::packet_queued:
    case Event::packet_finished: send_or_sleep(); break;
    case Event::timed_out: enter_state(State::going_to_sleep); break;
    case Event::peer_sleeps: change_state(State::peer_going_to_sleep); break;
    case Event::quiesce: change_state(State::quiesced); break;
    default: break;
  }
}

void UartBasebandLink::handle_while_awake_for_peer(Event event) {
  switch (event) {
    case Event::state_entered: state_timer_.signal_after(setting(kPeerAwakeTime)); [[fallthrough]];
    case Event::packet_queued:
    case Event::packet_finished: start_packet_if_idle(); break;
    case Event::timed_out: enter_state(State::going_to_sleep); break;
    case Event::peer_sleeps: change_state(State::peer_going_to_sleep); break;
    case Event::quiesce: change_state(State::quiesced); break;
    default: break;
  }
}

void UartBasebandLink::handle_while_going_to_sleep(Event event) {
  switch (event) {
    case Event::state_entered:
      set_awaited_events({Event::peer_sleeps, Event::sleep_command_sent});
      send_command(BasebandCommand::sleep, false, on_packet_sent<Event::sleep_command_sent>);
      state_timer_.signal_after(setting(kWakeTimeout));
      [[fallthrough]];
    case Event::packet_finished:
      if (is_awaited(Event::sleep_command_sent)) start_packet_if_idle();
      break;
    case Event::peer_sleeps:
    case Event::sleep_command_sent:
      if (complete_event(event)) change_state(State::asleep);
      break;
    case Event::timed_out: change_state(State::asleep); break;
    case Event::quiesce: change_state(State::quiesced); break;
    default: break;
  }
}

void UartBasebandLink::handle_while_peer_going_to_sleep(Event event) {
  switch (event) {
    case Event::state_entered:
      send_command(BasebandCommand::sleep, false, enter_state_when_sent<State::asleep>);
      [[fallthrough]];
    case Event::packet_finished: start_packet_if_idle(); break;
    case Event::quiesce: enter_state(State::quiesced); break;
    default: break;
  }
}

void UartBasebandLink::handle_while_quiesced(Event event) {
  switch (event) {
    case Event::state_entered:
      shut_down();
      stream_.device.setSubdomainPower(Device::kReceivePin, Device::PinUse::off, Device::Pull::unchanged);
      stream_.device.setSubdomainPower(Device::kTransmitPin, Device::PinUse::low, Device::Pull::none);
      break;
    case Event::resume:
      stream_.device.setSubdomainPower(Device::kTransmitPin, Device::PinUse::uart, Device::Pull::up);
      enter_state(State::asleep);
      break;
    default: break;
  }
}

void UartBasebandLink::set_awaited_events(std::initializer_list<Event> events) {
  awaited_ = 0;
  for (const Event event : events) awaited_ |= 1u << static_cast<u32>(event);
}
bool UartBasebandLink::complete_event(Event event) {
  const u32 before = awaited_;
  awaited_ &= ~(1u << static_cast<u32>(event));
  return before && !awaited_;
}

void UartBasebandLink::power_on() {
  stream_.device.setSubdomainPower(Device::kReceivePin, Device::PinUse::uart, Device::Pull::unchanged);
  has_missed_bytes_ = true;
  stream_.openTransmit();
  stream_.openReceive();
}

// Stops the link. Removes a link command that has not been sent yet, because it would be sent when the link starts
// again.
void UartBasebandLink::shut_down() {
  if (command_) {
    const InterruptGuard off;
    queue_.remove(*command_);
  }
  stream_.closeTransmit();
  stream_.closeReceive();
  state_timer_.stop();
  if (current_) finish(IoStatus::aborted);
}

void UartBasebandLink::send_command(BasebandCommand command, bool is_urgent,
                                    void (*on_sent)(void*, IoStatus, UartBasebandPacket&)) {
  command_->buildLinkCommand(command, *prefix_, {on_sent, this});
  trace(BasebandLinkEvent::command_queued, static_cast<u32>(command));
  trace_bytes(
      command == BasebandCommand::wake ? BasebandLinkEvent::wake_command : BasebandLinkEvent::sleep_command,
      command_->frame());
  {
    const InterruptGuard off;
    if (is_urgent)
      queue_.push_front(*command_);
    else
      queue_.append(*command_);
  }
  start_packet_if_idle();
}

// Called when a link command is complete: enters the next state. Quiescing the link also completes the command, but the
// link must then stay quiesced.
template <UartBasebandLink::State state>
void UartBasebandLink::enter_state_when_sent(void* context, IoStatus, UartBasebandPacket&) {
  UartBasebandLink& link = *static_cast<UartBasebandLink*>(context);
  if (!link.isQuiesced()) link.enter_state(state);
}

void UartBasebandLink::start_packet_if_idle() {
  if (!current_ && queue_.first()) start_next_packet();
}

void UartBasebandLink::send_or_sleep() {
  if (current_) return;
  if (HMX_get_time() > idle_deadline_) return change_state(State::going_to_sleep);
  if (!queue_.first())
    return state_timer_.signal_after(setting(uses_short_idle_delay_ ? kShortIdleDelay : kIdleDelay));
  state_timer_.stop();
  start_next_packet();
}

void UartBasebandLink::start_next_packet() {
  {
    const InterruptGuard off;
    current_ = queue_.pop();
  }
  to_write_ = current_->frame();
  uses_short_idle_delay_ = current_->allows_early_sleep();
  trace(BasebandLinkEvent::packet_transmission_started);
  trace_bytes(BasebandLinkEvent::packet_started, to_write_);
  transmit_timer_.signal_after(0);
}

void UartBasebandLink::cancel_first_packet() {
  count(kAbandonedWakeCount);
  retries_left_ = setting(kWakeRetries);
  UartBasebandPacket* packet;
  {
    const InterruptGuard off;
    packet = queue_.pop();
  }
  if (packet) packet->complete(IoStatus::aborted);
}

// Executes the next step of the current packet: wait for its time, write it, or complete it.
void UartBasebandLink::continue_packet(IoStatus status) {
  if (!current_) return;
  trace(BasebandLinkEvent::transmission_continued, static_cast<u32>(status));
  if (status != IoStatus::ok) return finish(status);
  const u64 now = HMX_get_time();
  if (next_transmission_ > now) return transmit_timer_.signal_after(next_transmission_ - now);
  if (to_write_.empty()) return finish(IoStatus::ok);
  status = stream_.write(std::exchange(to_write_, {}));
  if (status != IoStatus::ok) finish(status);
}

void UartBasebandLink::finish(IoStatus status) {
  trace(BasebandLinkEvent::packet_finished, static_cast<u32>(status));
  transmit_timer_.stop();
  next_transmission_ = HMX_get_time() + setting(kTransmitGap);
  std::exchange(current_, nullptr)->complete(status);
  handle(Event::packet_finished);
}

void UartBasebandLink::receive(Bytes data) {
  if (!received_) return;
  if (std::exchange(has_missed_bytes_, false)) received_->clear();
  while (!data.empty()) {
    const std::span<std::byte> room = received_->free_space();
    const Bytes part = data.first(std::min(data.size(), room.size()));
    std::ranges::copy(part, room.begin());
    data = data.subspan(part.size());
    received_->received(part.size());
    if (part.empty()) received_->markInvalid();
    read_frames();
  }
}

void UartBasebandLink::read_frames() {
  using ParseResult = UartBasebandPacket::ParseResult;
  for (;; received_->consume()) {
    const ParseResult parsed = received_->parse();
    if (parsed == ParseResult::incomplete) return;
    const bool is_complete = parsed == ParseResult::complete;
    trace(is_complete ? BasebandLinkEvent::frame_received : BasebandLinkEvent::frame_rejected);
    received_->complete(is_complete ? IoStatus::ok : IoStatus::error);
    if (!is_complete) continue;
    const BasebandCommand command = received_->linkCommandResult();
    if (command == BasebandCommand::wake) handle(Event::peer_wakes);
    if (command == BasebandCommand::sleep) handle(Event::peer_sleeps);
  }
}
