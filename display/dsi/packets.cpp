// Sends packets to the panel and reads its answers.
#include <algorithm>
#include <cstring>

#include "display/dsi/guards.h"
#include "display/dsi/poll.h"
#include "display/dsi/report.h"

namespace {
constexpr u64 kAttemptTimeout = 17'000;  // time to wait for an answer, in microseconds
constexpr u32 kLongReadAttempts = 5, kShortReadAttempts = kHardwareTimeout / kAttemptTimeout;
}  // namespace

IoStatus PanelLink::sendShortCommand(u8 type, u8 first, u8 second) {
  const Transaction transaction(*this);
  return report("ShortCommand", workloop_->runAction([&] { return send_short_packet(type, first, second); }));
}
IoStatus PanelLink::sendLongCommand(u8 type, std::span<const u8> data) {
  const Transaction transaction(*this);
  return workloop_->runAction([&] { return send_long_packet(type, data); });
}

void PanelLink::write_packet_word(u32 offset, u32 value) {
  if (!uses_queue_) {
    write_host_controller_register(offset, value);
    return;
  }
  write(hardware_.queue, DsiQueueInput{hardware_.host_address + offset});
  write(hardware_.queue, DsiQueueInput{value});
}

IoStatus PanelLink::send_short_packet(u8 type, u8 first, u8 second) {
  if (!is_up_) {
    AV_LOG_FOR(AVClass::controller, kAvError, "send_short", "Sending command while MIPI is off");
    return IoStatus::not_running;
  }
  const LinkUserGuard use(*this);
  if (uses_queue_) check_queue_state(true);
  DsiPacketHeader header;
  header.type = type;
  header.first = first;
  header.second = second;
  write_packet_word(DsiPacketHeader::offset, header.word);
  if (uses_queue_) return commit_queue();
  poll_until([this] { return read<DsiCommandStatus>(hardware_.host).has_sent_commands; });
  return IoStatus::ok;
}

IoStatus PanelLink::send_long_packet(u8 type, std::span<const u8> data) {
  const LinkUserGuard use(*this);
  if (is_up_)
    for (std::size_t at = 0; at < data.size(); at += sizeof(u32)) {
      u32 word = 0;
      std::memcpy(&word, &data[at], std::min(data.size() - at, sizeof word));
      write_packet_word(kDsiPayload, word);
    }
  const IoStatus status =
      send_short_packet(type, static_cast<u8>(data.size()), static_cast<u8>(data.size() >> 8));
  if (status == IoStatus::ok && !uses_queue_)
    poll_until([this] { return read<DsiCommandStatus>(hardware_.host).has_sent_payload; });
  return report("Send long command", status);
}

IoStatus PanelLink::receiveShortCommand(u8 type, u8* buffer) {
  const Transaction transaction(*this);
  return report("receive short command", receive(type, buffer, kShortReadAttempts, [&] {
                  const u32 answer = read_register32(hardware_.host.base + kDsiPayload);
                  std::memcpy(buffer, &answer, 2);
                }));
}

IoStatus PanelLink::receiveLongCommand(u8 type, u8* buffer, std::size_t* length) {
  const Transaction transaction(*this);
  return report("receive long command", receive(type, buffer, kLongReadAttempts, [&] {
                  const std::size_t capacity = *length;
                  std::size_t stored = 0;
                  while (!read<DsiCommandStatus>(hardware_.host).has_no_answer) {
                    const u32 word = read_register32(hardware_.host.base + kDsiPayload);
                    const std::size_t part = std::min(capacity - stored, sizeof word);
                    std::memcpy(buffer + stored, &word, part);
                    stored += part;
                  }
                  *length = stored;
                }));
}

// The answer is read directly from the controller, so the queue is disabled meanwhile.
template <typename ReadAnswer>
IoStatus PanelLink::receive(u8 type, const u8* parameters, u32 attempts, ReadAnswer read_answer) {
  return workloop_->runAction([&] {
    if (!is_up_) {
      AV_LOG_FOR(AVClass::controller, kAvError, "receive", "Receive command while MIPI is off");
      return IoStatus::not_running;
    }
    const LinkUserGuard use(*this);
    const bool used_queue = uses_queue_;
    if (used_queue) ignore(switch_queue(false));
    if (configuration_.has_queue) check_queue_state(false);
    drain_answers();
    is_command_done_ = false;
    write(hardware_.host, DsiStatus{0x1FFF});
    IoStatus status = send_short_packet(type, parameters[0], parameters[1]);
    if (status == IoStatus::ok) status = await_answer(attempts);
    if (status == IoStatus::ok) read_answer();
    errors_ = 0;
    if (used_queue) ignore(switch_queue(true));
    return status;
  });
}

// Discards late answers to requests that have already failed.
void PanelLink::drain_answers() {
  while (!read<DsiCommandStatus>(hardware_.host).has_no_answer)
    read_register32(hardware_.host.base + kDsiPayload);
}

IoStatus PanelLink::await_answer(u32 attempts) {
  _ksq_delay_ticks(10);
  for (u32 attempt = 0; attempt < attempts; ++attempt) {
    wait_for_command_done();
    const DsiStatus status{errors_};
    if (status.errors) {
      AV_LOG_FOR(AVClass::controller, kAvError, __func__, "mipi cmd error 0x%x", errors_);
      return IoStatus::device_error;
    }
    if (status.timeouts) {
      AV_LOG_FOR(AVClass::controller, kAvError, __func__, "mipi: timing out");
      return IoStatus::timed_out;
    }
    if (!read<DsiCommandStatus>(hardware_.host).is_reading) return IoStatus::ok;
  }
  AV_LOG_FOR(AVClass::controller, kAvError, __func__, "mipi_dsim_read_long_command: timing out");
  return IoStatus::timed_out;
}

void PanelLink::wait_for_command_done() {
  const u64 start = pyx_time_now_us();
  for (;; _ksq_delay_ticks(1)) {
    const auto commands = read<DsiCommandStatus>(hardware_.host);
    const bool is_done = commands.has_sent_commands && commands.has_sent_payload && !commands.is_reading;
    if (is_command_done_ || is_done) break;
    if (pyx_time_now_us() - start > kAttemptTimeout) return;
  }
  errors_ |= read<DsiStatus>(hardware_.host).word;
}
