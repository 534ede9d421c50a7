// Transports packets between the radio and its clients.
#include <algorithm>
#include <utility>

#include "common/durations.h"
#include "hub/framework/endpoints/endpoint.h"
#include "hub/ranging/link/service.h"
#include "hub/ranging/log.h"
#include "kernel/power/power.h"

namespace {
enum Endpoint : u8 { kSupervisor = 0, kLog = 1, kTimeSync = 3, kWakeUp = 5 };
// With this many invalid frames in one call of handleReceivedFrames(), the radio counts as failed.
constexpr u32 kMaxInvalidFrames = 7;

bool is_single_destination(u8 route) { return route == kToHost || route == kToHub; }

// Returns the status with which an invalid packet is logged. Returns `ok` if only the packet's sequence number is
// unexpected.
IoStatus status_for_log(RadioPacketError error) {
  switch (error) {
    case RadioPacketError::wrong_magic: return IoStatus::wrong_magic;
    case RadioPacketError::too_long: return IoStatus::no_space;
    case RadioPacketError::wrong_response_flag: return IoStatus::inconsistent;
    case RadioPacketError::wrong_checksum: return IoStatus::io_error;
    case RadioPacketError::wrong_type: return IoStatus::unsupported;
    case RadioPacketError::too_short: return IoStatus::underrun;
    default: return IoStatus::ok;
  }
}
}  // namespace

IoStatus RhuneService::queueCommand(Bytes data, bool has_route) {
  if (state_ != State::running) return HMX_failure(IoStatus::not_ready);
  Reader reader(data);
  RadioTransportRequest request;
  request.endpoint = reader.read<u8>();
  if (has_route) request.route = reader.read<u8>();
  request.timeout = reader.read<u16>();
  request.length = reader.read<u8>();
  if (reader.failed()) return HMX_failure(IoStatus::underrun);
  if (request.endpoint >= kEndpointCount) return HMX_failure(IoStatus::not_permitted);
  if (request.length > kMaxRadioMessageSize) return HMX_failure(IoStatus::no_space);
  if (!has_route) request.route = routes_[request.endpoint];
  if (has_route && !is_single_destination(request.route)) return HMX_failure(IoStatus::unsupported);
  const Bytes message = reader.read_bytes(request.length);
  if (reader.failed()) return HMX_failure(IoStatus::underrun);
  std::ranges::copy(message, request.message);
  if (!commands_.add(request)) return HMX_failure(IoStatus::no_space);
  transmit_.signal();
  return IoStatus::ok;
}

void RhuneService::sendPacket() {
  constexpr u64 kDefaultTimeout = 500;
  if (is_waiting_ || commands_.is_empty()) return;
  const RadioTransportRequest command = commands_[0];
  const KessaOSPacket packet(command.endpoint, RadioPacketType::command, ++sent_,
                             Bytes(command.message).first(command.length));
  answer_route_ = command.route;
  is_answered_ = false;
  keep_awake_for_answer(true);
  response_timer_.signal_after((command.timeout ? command.timeout : kDefaultTimeout) * kMillisecond);
  if (const KSQ_status status = client_.sendPacket(packet); KSQ_ST_IS_ERROR(status)) HMX_assert_fail(status);
  if (is_monitored(command.endpoint))
    publishMonitorRecord(command.endpoint, true, HMX_get_time(), packet.bytes());
  ++counters_.sent[command.endpoint];
}

// Keeps the core awake until the radio answers. The answer usually comes so soon that going idle would cost more.
void RhuneService::keep_awake_for_answer(bool on) {
  if (std::exchange(is_waiting_, on) != on) _ksq_power_hold_update(on);
}

void RhuneService::finish_command() {
  commands_.drop_oldest();
  keep_awake_for_answer(false);
  response_timer_.stop();
  transmit_.signal();
}
void RhuneService::handleResponseTimeout() {
  if (!is_waiting_) return;
  ++counters_.timeouts;
  finish_command();
}
void RhuneService::discard_commands() {
  commands_.clear();
  is_answered_ = true;
  keep_awake_for_answer(false);
  response_timer_.stop();
}

// Handles the received frames. After too many invalid frames, ignores the radio until it has restarted.
void RhuneService::handleReceivedFrames() {
  u32 errors = 0;
  bool has_reset = false;
  u64 time;
  for (RadioFrame frame; state_ == State::running && client_.receive(frame, &time);) {
    const RadioPacketError error = process_frame(frame, time);
    if (error == RadioPacketError::none) continue;
    reject_frame(error, frame, time);
    if (++errors >= kMaxInvalidFrames) host_wake_.enable();
    if (error == RadioPacketError::wrong_magic) has_reset |= detectReset();
  }
  if (state_ != State::running) return;
  if (errors >= kMaxInvalidFrames) {
    publish_state(kRadioNeedsFirmware, kWakeHostFlags);
    HMX_log(1, "rhune catastrophic error detected (loop err %d)", errors);
    HMX_os_log(kLogError, "rhune catastrophic error detected (loop err %d)", errors);
  } else if (has_reset) {
    handleReset();
  } else {
    client_.rearm_frame_event();
  }
}

RadioPacketError RhuneService::process_frame(const RadioFrame& frame, u64 time) {
  const KessaOSPacket& packet = frame.packet;
  const RadioPacketError error = check(packet);
  if (error == RadioPacketError::wrong_response_flag) ++expected_;
  if (error != RadioPacketError::none) return error;
  if (packet.sequence != expected_) publishErrorRecord(RadioPacketError::sequence_gap, expected_, frame);
  expected_ = static_cast<u16>(packet.sequence + 1);
  u8 route = routes_[packet.endpoint];
  const bool is_response = packet.type == RadioPacketType::response;
  if (is_response) {
    if (is_answered_ || packet.answers != sent_) {
      HMX_log(kLogDebug, "seq check failed %d != %d", sent_, packet.answers);
      ++counters_.wrong_answers;
      return RadioPacketError::unexpected_response;
    }
    is_answered_ = true;
    if (is_single_destination(answer_route_))
      route = answer_route_;
    else
      HMX_log(kLogDebug, "failed setting route override(%u) for resp", answer_route_);
    if (is_waiting_) finish_command();
  }
  if (is_monitored(packet.endpoint)) publishMonitorRecord(packet.endpoint, false, time, packet.bytes());
  counters_.empty += packet.message().empty();
  ++(is_response ? counters_.responses : counters_.events)[packet.endpoint];
  deliver(packet, route);
  return RadioPacketError::none;
}

void RhuneService::deliver(const KessaOSPacket& packet, u8 route) {
  const RadioReport type = packet.type == RadioPacketType::response ? kRadioAnswer : kRadioNotification;
  const u32 flags = packet.endpoint == kWakeUp ? kWakeHostFlags : 0;
  const Bytes message = packet.message();
  if (!route && packet.endpoint == kLog && log_.append(message)) flush_log_.request();
  if (route & kToHub && packet.endpoint == kTimeSync && time_sync_.handleTimesyncPacket(message))
    publish(kRadioTimeSync, 0, bytes_of(time_sync_.last_sync()));
  if (route & kToHub && packet.endpoint == kSupervisor)
    HMX_service_publish_filtered(record, type, flags, HMX_get_time(), message,
                                 [](HMXService& service, Client owner) { return owner != service.endpoint; });
  if (!(route & kToHost)) return;
  const u8 prefix[] = {packet.endpoint, static_cast<u8>(message.size())};
  send_to_host(type, flags, HMX_get_time(),
               std::array{PayloadPart(std::as_bytes(std::span(prefix))), message});
}

void RhuneService::reject_frame(RadioPacketError error, const RadioFrame& frame, u64 time) {
  constexpr u8 kNoEndpoint = 6;
  if (const IoStatus status = status_for_log(error); status != IoStatus::ok) ignore(HMX_failure(status));
  ++counters_.errors[static_cast<u32>(error)];
  publishErrorRecord(error, 0, frame);
  publishMonitorRecord(kNoEndpoint, false, time, bytes_of(frame.packet));
}

void RhuneService::publishErrorRecord(RadioPacketError kind, u64 value, const RadioFrame& frame) {
  const struct [[gnu::packed]] {
    RadioPacketError kind;
    u8 length = sizeof(KessaOSPacket);
    u64 value;
  } head{.kind = kind, .value = value};
  send_to_host(kRadioError, 0, HMX_get_time(), std::array{bytes_of(head), bytes_of(frame.packet)});
}

void RhuneService::publishMonitorRecord(u8 endpoint, bool is_sent, u64 time, Bytes packet) {
  const u8 route = endpoint < kEndpointCount ? routes_[endpoint] : 0;
  const u8 head[] = {is_sent, route, static_cast<u8>(packet.size())};
  send_to_host(kRadioPacketCopy, 0, time, std::array{PayloadPart(std::as_bytes(std::span(head))), packet});
}

void RhuneService::send_to_host(RadioReport type, u32 flags, u64 time, std::span<const PayloadPart> payload) {
  if (!endpoint) return;
  u64 size = 0;
  for (const PayloadPart part : payload) size += part.size();
  const HMX_report_header header = HMX_report_header_init(type, size, PacketCategory::report, 0, time);
  (void)endpoint->adapter.sendReport(*record, flags >> 16, flags,
                                     std::array{bytes_of(header), payload[0], payload[1]});
}
