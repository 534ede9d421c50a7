// The link to the touch controller of the clean glass, whose frames contain only the touches.
#include <optional>

#include "kernel/scheduler/lock.h"
#include "kernel/threads/thread.h"
#include "kernel/trace/pulvo.h"
#include "sense/platform/interfaces/hid_message.h"
#include "sense/touch/clean_link/counters.h"
#include "sense/touch/clean_link/packets.h"
#include "sense/touch/device/controller_channel.h"
#include "sense/touch/device/zembla.h"

constinit const u32 kMaxControlRequestSize = CleanGlassPacket::kMaxPayloadSize;
_ksq_semaphore tulvo_fifo_sem;

namespace {
constexpr ChipChannel kTransferChannel{.parameter = 4, .first_time = 248, .second_time = 10},
    kEventChannel{.parameter = 15, .first_time = 248, .second_time = 10};
constexpr u32 kPacketWordCount = sizeof(CleanGlassPacket) / sizeof(u32);
constexpr u32 kReplyPauseMicroseconds = 1000;

// A channel to the controller. Every transfer sends a packet and receives one.
class PacketChannel : public TouchControllerChannel {
 public:
  PacketChannel(u32 number, CleanGlassPacket& sent, CleanGlassPacket& received)
      : TouchControllerChannel(number, words_of(sent), words_of(received)) {}

  void run() { TouchControllerChannel::run(kPacketWordCount); }
  const CleanGlassPacket& next_packet() {
    return *reinterpret_cast<const CleanGlassPacket*>(next_result().data());
  }
  const CleanGlassPacket& pop_packet() {
    return *reinterpret_cast<const CleanGlassPacket*>(pop_result().data());
  }

 private:
  static std::span<u32> words_of(CleanGlassPacket& packet) {
    return {reinterpret_cast<u32*>(&packet), kPacketWordCount};
  }
};
struct PacketBuffers {
  alignas(64) CleanGlassPacket sent;
  alignas(64) CleanGlassPacket received = {};
};
PacketBuffers control_buffers{
    {.phase = CleanGlassPacket::write, .is_event = 0, .type = CleanGlassPacket::reply, .length = 0}};
PacketBuffers event_buffers{
    {.phase = CleanGlassPacket::read, .is_event = 1, .header_size = 0, .type = {}, .length = 0, .one = 0}};
PacketBuffers acknowledgement_buffers{{.phase = CleanGlassPacket::write,
                                       .is_event = 1,
                                       .type = CleanGlassPacket::event_to_acknowledge,
                                       .length = 0}};
PacketChannel control(1, control_buffers.sent, control_buffers.received);
PacketChannel events(2, event_buffers.sent, event_buffers.received);
PacketChannel acknowledgements(12, acknowledgement_buffers.sent, acknowledgement_buffers.received);

_ksq_lock link_lock;  // protects `control`
_ksq_semaphore transferred;
ZemblaHooks hooks;
bool is_enabled;
u8 next_sequence, last_unacknowledged = 0xFF, last_acknowledged = 0xFF;
u32 bad_events;  // number of successive invalid events

void zembla_irq(Sequencer*, u32, void*) {
  count(kNotificationReceived);
  KSQ_pulvo_trace_buffer_add_user_string("Zembla INT");
  ignore(KSQ_semaphore_signal(&tulvo_fifo_sem));
}

const LinkEvent* find_fault(const CleanGlassPacket& reply, const CleanGlassPacket& request) {
  if (reply.checksum != reply.expected_checksum()) return &kBadReplyChecksum;
  if (reply.header_size != request.header_size) return &kWrongPacketHeader;
  if (reply.type != request.type) return &kWrongPacketType;
  if (reply.length > CleanGlassPacket::kMaxPayloadSize) return &kReplyTooLong;
  if (reply.one != request.one) return &kWrongPacketMarker;
  if (reply.sequence != request.sequence) return &kWrongSequenceNumber;
  if (reply.is_get != request.is_get) return &kWrongCommand;
  return nullptr;
}

// Converts the controller's status. Returns nothing if the request has to be repeated.
std::optional<IoStatus> count_and_convert_status(u8 status) {
  constexpr u8 kFirstFailure = 0x80, kLastFailure = 0x85, kFirstPlace = 12;
  const auto count_and_return = [](u8 place, IoStatus answer) {
    count({place});
    return answer;
  };
  switch (status) {
    case CleanGlassPacket::kOk: return count_and_return(kReplyReceived.log, IoStatus::ok);
    case CleanGlassPacket::kError: return count_and_return(0, IoStatus::error);
    case CleanGlassPacket::kNotReady: return count_and_return(1, IoStatus::not_ready);
    case CleanGlassPacket::kNotPermitted: return count_and_return(2, IoStatus::not_permitted);
    case CleanGlassPacket::kUnsupported: return count_and_return(3, IoStatus::unsupported);
    case CleanGlassPacket::kBadArgument: return count_and_return(4, IoStatus::bad_argument);
    default: break;
  }
  if (status >= kFirstFailure && status <= kLastFailure)
    count({static_cast<u8>(kFirstPlace + status - kFirstFailure), status == kFirstFailure ? u8{3} : u8{4}});
  return std::nullopt;
}

bool transfer(CleanGlassPacket::TransferPhase phase) {
  control_buffers.sent.phase = phase;
  control.run();
  return control.await_result(transferred);
}

std::optional<IoStatus> try_send_control_request() {
  if (!transfer(CleanGlassPacket::write)) return std::nullopt;
  KSQ_scheduler_pause(kReplyPauseMicroseconds);
  if (!transfer(CleanGlassPacket::read)) return std::nullopt;
  const CleanGlassPacket& reply = control.pop_packet();
  if (const LinkEvent* const fault = find_fault(reply, control_buffers.sent)) {
    count(*fault);
    return std::nullopt;
  }
  return count_and_convert_status(reply.status);
}

std::optional<IoStatus> send_request(HidMessageType type, std::span<const u8> report) {
  constexpr u32 kAttempts = 3;
  control_buffers.sent.sequence = next_sequence++;
  control_buffers.sent.is_get = type == kHidGet;
  control_buffers.sent.set_content(report);
  for (u32 i = 0; i < kAttempts; ++i) {
    if (i) KSQ_scheduler_pause(kReplyPauseMicroseconds);
    if (const auto status = try_send_control_request()) return status;
  }
  count(kRequestFailed);
  return std::nullopt;
}

void count_gesture(const CleanGlassPacket& event) {
  constexpr u8 kNotice = 0x60, kGesture = 0x20;
  const auto [notice, kind, gesture] = std::to_array({event.payload[0], event.payload[1], event.payload[2]});
  if (notice == kNotice && kind == kGesture && gesture < std::size(kGestureEvents))
    count(kGestureEvents[gesture]);
}

// Acknowledges an event. The first event of a sequence may have any number: no events are missing before it.
void acknowledge_event(const CleanGlassPacket& event) {
  count(kCleanGlassPacketAcknowledged);
  CleanGlassPacket& answer = acknowledgement_buffers.sent;
  answer.sequence = event.sequence;
  answer.is_get = event.is_get;
  if (event.status == CleanGlassPacket::kSequenceStart)
    last_acknowledged = static_cast<u8>(event.sequence - 1);
  if (event.status <= CleanGlassPacket::kGesture) {
    answer.status = static_cast<u8>(CleanGlassPacket::kAcknowledgedFlag + event.status);
    count(kCleanGlassPacketsAcknowledged[event.status]);
  } else {
    count(kUnknownAcknowledgement);
  }
  if (event.status == CleanGlassPacket::kGesture) count_gesture(event);
  answer.set_content({});
  acknowledgements.run();
}

void check_sequence(const CleanGlassPacket& event, u8& last, LinkEvent gap) {
  if (event.sequence != static_cast<u8>(last + 1)) count(gap);
  last = event.sequence;
}

void count_bad_event(LinkEvent fault) {
  constexpr u32 kTooMany = 3;
  count(fault);
  if (++bad_events == kTooMany) hooks.on_unresponsive();
}

void handle_event(const CleanGlassPacket& event) {
  if (event.checksum != event.expected_checksum()) {
    count_bad_event(kBadEventChecksum);
    return;
  }
  bad_events = 0;
  const bool is_to_acknowledge = event.type == CleanGlassPacket::event_to_acknowledge;
  if (is_to_acknowledge) {
    acknowledge_event(event);
    check_sequence(event, last_acknowledged, kGapInAcknowledgedPackets);
  } else {
    count(kCleanGlassPacketNotAcknowledged);
    check_sequence(event, last_unacknowledged, kGapInUnacknowledgedPackets);
  }
  if (event.length > CleanGlassPacket::kMaxPayloadSize) {
    count_bad_event(kEventTooLong);
    return;
  }
  hooks.on_packet(event.content(), is_to_acknowledge && (event.status == CleanGlassPacket::kSequenceStart ||
                                                         event.status == CleanGlassPacket::kGesture));
}
}  // namespace

// Processes the event before it is consumed, since the controller's next event may then overwrite it. There is only
// room for one event, so the interrupt is armed last.
void drain_fifo() {
  if (events.result_count()) {
    handle_event(events.next_packet());
    events.consume_result();
  }
  events.arm();
}

bool start_zembla(const ZemblaHooks& zembla_hooks) {
  hooks = zembla_hooks;
  const auto done = [](Sequencer*, u32, void*) { ignore(KSQ_semaphore_signal(&transferred)); };
  return control.start(kTransferChannel, done) && acknowledgements.start(kTransferChannel) &&
         events.start(kEventChannel, zembla_irq, true) && enable_zembla(true);
}

bool enable_zembla(bool on) {
  const LockGuard guard(link_lock);
  is_enabled = on;
  if (acknowledgements.enable(on) && events.enable(on)) return true;
  ++link_statistics()[kLinkSwitchFailureCounterIndex];
  return false;
}

bool is_zembla_enabled() { return is_enabled; }

u32 zembla_ctl_xfer(std::span<u8> message, u32) {
  const HidHeader header = hid_header(message);
  const auto report = message.subspan(sizeof header);
  const auto finish = [&](IoStatus status, u32 length) {
    return finish_answer(message, header, status, length);
  };
  if (KSQ_lock_try(&link_lock) != KSQ_ST_OK) return finish(IoStatus::no_device, 1);
  u32 answered;
  if (!is_enabled) {
    answered = finish(IoStatus::no_device, 1);
  } else if (const auto status = send_request(header.type, report.first(header.length));
             status == IoStatus::ok) {
    const auto content = control_buffers.received.content();
    std::ranges::copy(content, report.begin());
    answered = finish(IoStatus::ok, static_cast<u32>(content.size()));
  } else {
    answered = finish(status.value_or(IoStatus::io_error), 1);
    if (!status) hooks.on_unresponsive();
  }
  ignore(KSQ_lock_unlock(&link_lock));
  return answered;
}
