#include "hub/ranging/supervisor/service_handle.h"

#include <algorithm>
#include <utility>

#include "hub/ranging/link/packet.h"
#include "hub/ranging/log.h"

namespace {
using enum RhuneHandleState;
constexpr u64 kResponseTimeout = 500'000, kTimeSyncPeriod = 1'000'000,
              kRetryPeriod = 20'000;  // in microseconds
constexpr u16 kMaxMissedTimeSyncs = 2;
constexpr u64 kMessageHeaderSize = sizeof(u32);  // size of each message's header

RhuneRadioMessageHeader header_of(const RadioTransportRequest& command) {
  return RhuneRadioMessageHeader::of(command.message);
}

u16 session_of(const RadioTransportRequest& command) {  // only for commands that refer to a session
  Reader reader(command.message);
  reader.read<u32>();
  return reader.read<u16>();
}
}  // namespace

void RhuneServiceHandle::init(RunLoop& run_loop, ServiceRecord& radio) {
  if (radio_) return RHUNE_ERROR("RhuneServiceHandle init called after initialization");
  radio_ = &radio;
  drain_.init<&RhuneServiceHandle::_processCommandQueue>(this);
  response_timer_.init<&RhuneServiceHandle::_onResponseTimeout>(this);
  time_sync_.init<&RhuneServiceHandle::_timeSyncTick>(this);
  for (KSQ_event_source* const source :
       std::initializer_list<KSQ_event_source*>{&drain_, &response_timer_, &time_sync_})
    run_loop.addEventSource(*source);
  ignore(HMX_service_register_data_callback(&radio, onRhuneUserClientReport, this, this));
}

IoStatus RhuneServiceHandle::get_message_route(u8& route) const {
  u8 routes[KessaOSPacket::kEndpointCount] = {};
  Writer out(routes);
  const IoStatus status = HMX_service_get_property(radio_, kRadioRoutes, out, this);
  route = routes[0];
  if (status == IoStatus::ok)
    RHUNE_DEBUG("GET kHMXPropertyRhuneInterfaceRoute: %s", route == kToHost ? "AP" : "BEV");
  else
    RHUNE_ERROR("Failed to get kHMXPropertyRhuneInterfaceRoute");
  return status;
}

// Sets whether the radio's messages go to the host or to the hub. While they go to the host, the hub does not check
// whether the radio answers in time.
IoStatus RhuneServiceHandle::set_message_route(u8 route) {
  const RadioRoute setting{.endpoint = 0, .route = route};
  const IoStatus status = HMX_service_set_property(radio_, kRadioRoutes, bytes_of(setting), this);
  if (status != IoStatus::ok) {
    RHUNE_ERROR("Failed to set kHMXPropertyRhuneInterfaceRoute");
    return status;
  }
  RHUNE_DEBUG("SET kHMXPropertyRhuneInterfaceRoute: %s", route == kToHost ? "AP" : "BEV");
  if (route == kToHub) {
    RHUNE_LOG("Set route to BEV, clearing command queue.");
    clearCommandQueue();
  } else {
    RHUNE_LOG("Set route to AP, disarming timer.");
    if (command_state_ != CommandState::waits_for_space) response_timer_.stop();
  }
  return status;
}

IoStatus RhuneServiceHandle::send_if_allowed(Bytes message, const char* name) {
  if (_allowedToCommandRhune()) return sendMessage(message);
  RHUNE_ERROR("%s called but _allowedToCommandRhune() is false", name);
  return IoStatus::not_ready;
}

IoStatus RhuneServiceHandle::send_unchecked(Bytes message, const char* name) {
  if (!_allowedToCommandRhune()) RHUNE_WARNING("%s called but _allowedToCommandRhune() is false", name);
  return sendMessage(message);
}

IoStatus RhuneServiceHandle::configureFWSleep(bool is_allowed) {
  RHUNE_LOG("RhuneServiceHandle::configureFWSleep(%s)", is_allowed ? "true" : "false");
  const struct [[gnu::packed]] {
    u32 header = radio_message(kRadioCommand, kRadioSleep);
    u8 is_allowed, one = 1;
    u32 zero = 0;
  } command{.is_allowed = is_allowed};
  return send_unchecked(command, "configureFWSleep");
}

IoStatus RhuneServiceHandle::sendRangeDisable(u16 session, bool is_final) {
  RHUNE_LOG("Range disable command. Ses id: %d", session);
  return send_unchecked(DisableRangingCommand{.session = session, .is_final = is_final},
                        "Send range disable");
}

IoStatus RhuneServiceHandle::sendSessionData(u16 session, const SessionData& data) {
  struct [[gnu::packed]] {
    u32 header = radio_message(kRadioCommand, kRadioSessionData);
    u8 one = 1;
    u16 session;
    u8 length;
    u8 data[16] = {};
  } command{.session = session, .length = data.length};
  if (data.length > sizeof command.data) return IoStatus::bad_argument;
  std::copy_n(data.data, data.length, command.data);
  return send_if_allowed(command, "sendSessionData");
}

IoStatus RhuneServiceHandle::sendGRSubratingCommand(u16 session, u8 subrate) {
  const struct [[gnu::packed]] {
    u32 header = radio_message(kRadioCommand, kRadioSubrate);
    u16 session;
    u8 subrate;
  } command{.session = session, .subrate = subrate};
  return send_if_allowed(command, "sendGRSubratingCommand");
}

IoStatus RhuneServiceHandle::sendMessage(Bytes message) {
  if (!radio_) {
    RHUNE_ERROR("service_ref_ == nullptr");
    return IoStatus::bad_argument;
  }
  if (message.size() < kMessageHeaderSize) return IoStatus::bad_argument;
  const RhuneRadioMessageHeader header = RhuneRadioMessageHeader::of(message);
  const Bytes rest = message.subspan(kMessageHeaderSize);
  return message.size() > kMaxRadioMessageSize ? sendFragmented(header, rest) : sendCommandFIFO(header, rest);
}

IoStatus RhuneServiceHandle::reserve(u64 commands) {
  if (commands_.count() + commands <= kMaxQueuedCommands) return IoStatus::ok;
  RHUNE_ERROR("sendCommandFIFO commands_buffer_.emplace_back failed. Buffer size: %zu",
              u64{commands_.count()});
  has_refused_ = true;
  return IoStatus::not_responding;
}

IoStatus RhuneServiceHandle::sendCommandFIFO(RhuneRadioMessageHeader header, Bytes rest) {
  if (const IoStatus status = reserve(1); status != IoStatus::ok) return status;
  RadioTransportRequest command{.length = static_cast<u8>(kMessageHeaderSize + rest.size())};
  std::memcpy(command.message, &header, kMessageHeaderSize);
  std::ranges::copy(rest, command.message + kMessageHeaderSize);
  commands_.add(command);
  if (state_ == resetting) ++sent_while_resetting_;
  drain_.signal();
  return IoStatus::ok;
}

IoStatus RhuneServiceHandle::sendFragmented(RhuneRadioMessageHeader header, Bytes rest) {
  constexpr u64 kPart = kMaxRadioMessageSize - kMessageHeaderSize;
  if (const IoStatus status = reserve((rest.size() + kPart - 1) / kPart); status != IoStatus::ok) {
    RHUNE_ERROR("MP: error sending fragment.");
    return status;
  }
  header.is_multipart = 1;
  header.is_continued = header.is_last = 0;
  for (; rest.size() > kPart; rest = rest.subspan(kPart)) {
    ignore(sendCommandFIFO(header, rest.first(kPart)));
    header.is_continued = 1;
  }
  header.is_continued = 0;
  header.is_last = 1;
  return sendCommandFIFO(header, rest);
}

void RhuneServiceHandle::finish_reset_if_idle() {
  if (state_ != resetting || !commands_.is_empty() || command_state_ == CommandState::waits_for_space) return;
  RHUNE_DEBUG("RhuneServiceHandle _commandQueueDidBecomeEmpty");
  delegate_.onCommandQueueDrained();
}

void RhuneServiceHandle::_processCommandQueue() {
  if (commands_.is_empty()) return finish_reset_if_idle();
  if (command_state_ != CommandState::done) return;
  current_ = commands_.pop_oldest();
  notify_queue_space();
  if (current_header().is_first_fragment()) session_ = session_of(current_);
  send_command();
}

// Sends the current command. Other clients use the radio, too, so there may be no space for the command. It is then
// sent again a little later.
void RhuneServiceHandle::send_command() {
  command_state_ = CommandState::sent;  // before the call, since the answer may arrive before it returns
  response_timer_.signal_after(kResponseTimeout);
  drain_.signal();
  Writer no_answer({});
  const IoStatus status =
      HMX_service_call(radio_, kSendToRadio, bytes_of(current_).first(current_.size()), no_answer, this);
  if (status == IoStatus::ok) return;
  if (status == IoStatus::no_space) {
    command_state_ = CommandState::waits_for_space;
    return response_timer_.signal_after(kRetryPeriod);
  }
  command_state_ = CommandState::done;
  response_timer_.stop();
  if (state_ == resetting)
    RHUNE_DEBUG("In Resetting state. Sending a command failed 0x%x", static_cast<u32>(status));
  delegate_.reportError(
      {.status = RangingStatus::command_not_sent, .arguments = {kSendToRadio, static_cast<u32>(status)}});
  drop_command(status == IoStatus::not_ready ? CommandFailure::radio_down : CommandFailure::not_sent);
}

// Notifies the delegate when there is space again after a command was refused.
void RhuneServiceHandle::notify_queue_space() {
  if (std::exchange(has_refused_, false)) delegate_.on_command_queue_space();
}

// Drops the current command and its remaining fragments, which are useless without the previous ones.
void RhuneServiceHandle::drop_command(CommandFailure failure) {
  while (!commands_.is_empty() && !header_of(commands_[0]).is_first_fragment()) commands_.drop_oldest();
  delegate_.on_command_dropped(current_header().id, session_, failure);
}

// Returns whether a response belongs to the current command. The radio also answers commands that have been removed
// from the queue after they were sent.
bool RhuneServiceHandle::is_expected_response(u32 id, u16 session) {
  const bool names_session = id == kDisableRanging || enables_ranging(id);
  const bool is_expected = id == current_header().id && (!names_session || session == session_);
  if (is_expected || !discarded_) return true;
  --discarded_;
  return false;
}

void RhuneServiceHandle::_onCommandResponse() {
  if (!awaits_answer()) return;
  command_state_ = CommandState::done;
  response_timer_.stop();
  drain_.signal();
}

// Called when the radio has not answered a command in time. Reports this to the host. The next command is only sent
// when the radio has answered after all, or when the host has reset all jobs (command kResetJobs).
void RhuneServiceHandle::_onResponseTimeout() {
  if (command_state_ == CommandState::waits_for_space) return send_command();
  RHUNE_ERROR("cmd response timer expired");
  if (command_state_ == CommandState::sent) command_state_ = CommandState::overdue;
  report_response_timeout();
}
void RhuneServiceHandle::report_response_timeout() {
  if (command_state_ == CommandState::overdue)
    delegate_.reportError({.status = RangingStatus::radio_not_responding});
}

void RhuneServiceHandle::begin_reset() {
  state_ = resetting;
  sent_while_resetting_ = 0;
  clearCommandQueue();
  RHUNE_DEBUG("RhuneServiceHandle notify reset started");
}

u64 RhuneServiceHandle::commands_sent_while_resetting() const {
  RHUNE_DEBUG("RhuneServiceHandle count commands enq: %zu", u64{sent_while_resetting_});
  return sent_while_resetting_;
}

void RhuneServiceHandle::end_reset() {
  state_ = commands_allowed;
  RHUNE_DEBUG("RhuneServiceHandle notify reset completed");
}

// Removes all commands, and notifies the delegate of each of them. Commands that the delegate sends in response stay in
// the queue.
void RhuneServiceHandle::clearCommandQueue() {
  RHUNE_LOG("clearCommandQueue() called");
  response_timer_.stop();
  const bool has_been_sent = awaits_answer();
  discarded_ += has_been_sent;
  if (std::exchange(command_state_, CommandState::done) != CommandState::done)
    drop_command(has_been_sent && current_header().is_last_fragment() ? CommandFailure::no_response
                                                                      : CommandFailure::not_sent);
  for (u32 left = commands_.count(); left; --left)
    if (const auto command = commands_.pop_oldest(); header_of(command).is_first_fragment())
      delegate_.on_command_dropped(header_of(command).id, session_of(command), CommandFailure::not_sent);
  has_refused_ = false;
  delegate_.on_command_queue_space();
  drain_.signal();
}

// Functions that synchronise the clocks.
void RhuneServiceHandle::activateTimeSyncRoutine() {
  RHUNE_LOG("activateTimeSyncRoutine() called");
  if (is_synchronising_ && missed_times_ < kMaxMissedTimeSyncs) return;
  _stopTimeSyncRoutine();
  is_synchronising_ = true;
  time_sync_.signal_every(kTimeSyncPeriod);
  _timeSyncTick();
}
void RhuneServiceHandle::deactivateTimeSyncRoutine() {
  RHUNE_LOG("deactivateTimeSyncRoutine() called");
  _stopTimeSyncRoutine();
}
void RhuneServiceHandle::_stopTimeSyncRoutine() {
  is_synchronising_ = awaits_time_ = false;
  missed_times_ = 0;
  time_sync_.stop();
}

void RhuneServiceHandle::_timeSyncTick() {
  if (awaits_time_ && missed_times_ < kMaxMissedTimeSyncs) {
    if (++missed_times_ == kMaxMissedTimeSyncs)
      delegate_.reportError({.status = RangingStatus::time_sync_not_responding});
    else
      RHUNE_LOG("Missed timeSync. Counter: %u", missed_times_);
  }
  awaits_time_ = true;
  Writer no_answer({});
  const IoStatus status = HMX_service_call(radio_, kSynchroniseRadio, {}, no_answer, this);
  if (status != IoStatus::ok && status != IoStatus::busy)  // busy: an answer is already expected
    delegate_.reportError({.status = RangingStatus::command_not_sent,
                           .arguments = {kSynchroniseRadio, static_cast<u32>(status)}});
}
