#include <algorithm>
#include <optional>

#include "kernel/scheduler/lock.h"
#include "kernel/threads/thread.h"
#include "sense/platform/interfaces/hid_message.h"
#include "sense/touch/raw/link/channels.h"
#include "sense/touch/raw/link/counters.h"
#include "sense/touch/raw/link/link_state.h"

constinit const u32 kMaxControlRequestSize = 508;

namespace {
constexpr u32 kRetryPauseMicroseconds = 500, kAnswerDelayMicroseconds = 1000;

ChannelBuffers<kMaxZemblaReplySize> buffers;
constinit ZemblaChannel control(12, buffers.sent, buffers.received);
_ksq_lock zembla_ctl_lock;  // protects the channel
_ksq_semaphore transferred;
u8 zembla_ctl_seq;
bool tulvo_fifo_ready;
void (*on_unresponsive)();

struct Reply {
  u8 status;
  std::span<const u8> report;
};

// Returns the event to count for a status that ends a request. Returns nothing for other statuses, after which the
// request is repeated.
std::optional<LinkEvent> event_for_status(u8 status) {
  // The controller only sends the lowest byte of an IoStatus.
  constexpr auto low_byte = [](IoStatus status) { return static_cast<u8>(status); };
  switch (status) {
    case low_byte(IoStatus::ok): return kReplyReceived;
    case low_byte(IoStatus::error): return LinkEvent{0};
    case low_byte(IoStatus::not_ready): return LinkEvent{1};
    case low_byte(IoStatus::not_permitted): return LinkEvent{2};
    case low_byte(IoStatus::unsupported): return LinkEvent{3};
    case low_byte(IoStatus::bad_argument): return LinkEvent{4};
    default: return std::nullopt;
  }
}
void count_failure(u8 status) {
  constexpr u8 kFirst = 0x80, kLast = 0x85, kFirstPlace = 12;
  if (status >= kFirst && status <= kLast)
    count({static_cast<u8>(kFirstPlace + status - kFirst), status == kFirst ? u8{3} : u8{4}});
}

const LinkEvent* find_fault(std::span<const u8> message, const ZemblaPacket& reply,
                            const ZemblaPacket& request) {
  if (!has_valid_checksum(message)) return &kBadReplyChecksum;
  if (reply.packet_class != request.packet_class) return &kWrongPacketHeader;
  if (reply.type != request.type) return &kWrongPacketType;
  if (reply.length > kMaxReportSize) return &kReplyTooLong;
  if (reply.reserved) return &kWrongPacketMarker;
  if (reply.sequence != request.sequence) return &kWrongSequenceNumber;
  if (reply.command != request.command) return &kWrongCommand;
  return nullptr;
}

bool transfer(u32 words) {
  control.run(words);
  return control.await_result(transferred);
}

std::optional<Reply> try_send_control_request(const ZemblaPacket& request, u32 size) {
  control.set_header({ZemblaTransfer::write, ZemblaTransfer::control, static_cast<u16>(size)});
  if (!transfer(transfer_words_for(size))) return std::nullopt;
  KSQ_scheduler_pause(kAnswerDelayMicroseconds);
  control.set_header({ZemblaTransfer::read, ZemblaTransfer::control, kMaxZemblaReplySize});
  if (!transfer(transfer_words_for(kMaxZemblaReplySize))) return std::nullopt;
  const auto message = control.pop_message();
  ZemblaPacket reply;
  std::memcpy(&reply, message.data(), sizeof reply);
  if (const LinkEvent* const fault = find_fault(message, reply, request)) {
    count(*fault);
    return std::nullopt;
  }
  if (const auto event = event_for_status(reply.status)) {
    count(*event);
    return Reply{reply.status, message.subspan(sizeof reply, reply.length)};
  }
  count_failure(reply.status);
  return std::nullopt;
}

std::optional<Reply> send_request(HidMessageType type, std::span<const u8> report) {
  constexpr u32 kAttempts = 3;
  const ZemblaPacket request{
      .length = static_cast<u16>(report.size()), .sequence = zembla_ctl_seq++, .command = type};
  const u32 size = zembla_packet_size(request.length);
  for (u32 i = 0; i < kAttempts; ++i) {
    write_packet(control.message().first(size), request, report);
    if (const auto reply = try_send_control_request(request, size)) return reply;
    KSQ_scheduler_pause(kRetryPauseMicroseconds);
  }
  count(kRequestFailed);
  return std::nullopt;
}

// Tries a few times instead of waiting for the lock, since another thread may hold it for a long time.
bool lock() {
  constexpr u32 kTries = 5;
  for (u32 i = 0; i < kTries; ++i) {
    if (i) KSQ_scheduler_pause(kRetryPauseMicroseconds);
    if (KSQ_lock_try(&zembla_ctl_lock) == KSQ_ST_OK) return true;
  }
  count(kRequestRefused);
  return false;
}
}  // namespace

bool start_zembla(const ZemblaHooks& hooks) {
  const auto done = [](Sequencer*, u32, void*) { ignore(KSQ_semaphore_signal(&transferred)); };
  on_unresponsive = hooks.on_unresponsive;
  return start_fifo(hooks) && control.start({}, done) && enable_zembla(true);
}

bool enable_zembla(bool on) {
  const LockGuard guard(zembla_ctl_lock);
  tulvo_fifo_ready = on;
  if (enable_notifications(on)) return true;
  ++link_statistics()[kLinkSwitchFailureCounterIndex];
  return false;
}

bool is_zembla_enabled() { return tulvo_fifo_ready; }

u32 zembla_ctl_xfer(std::span<u8> message, u32) {
  const HidHeader header = hid_header(message);
  const auto report = message.subspan(sizeof header);
  const auto finish = [&](IoStatus status, u32 length) {
    return finish_answer(message, header, status, length);
  };
  if (!lock()) return finish(IoStatus::no_device, 1);
  const auto reply = tulvo_fifo_ready ? send_request(header.type, report.first(header.length)) : std::nullopt;
  u32 answered;
  if (reply) {
    std::ranges::copy(reply->report, report.begin());
    answered = finish(static_cast<IoStatus>(reply->status), static_cast<u32>(reply->report.size()));
  } else {
    answered = finish(tulvo_fifo_ready ? IoStatus::io_error : IoStatus::no_device, 1);
    if (tulvo_fifo_ready) on_unresponsive();
  }
  ignore(KSQ_lock_unlock(&zembla_ctl_lock));
  return answered;
}
