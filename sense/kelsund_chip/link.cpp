#include "sense/kelsund_chip/link.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "kernel/exceptions/interrupts.h"
#include "kernel/host/crashlog.h"
#include "kernel/threads/lock.h"
#include "kernel/threads/queue.h"
#include "sense/coprocessor/link/control.h"
#include "sense/coprocessor/link/wqn_comm.h"
#include "sense/kelsund_chip/errors.h"
#include "sense/merva/device/reports.h"

namespace {
constexpr u32 kQueuedFrames = 16, kWords = 2 * kKelsundCommandUnits;

// What fetches a frame: the status, which is cleared, and the samples.
constexpr auto kFrameCommands = [] {
  std::array<u16, 2 * kKelsundFrameUnits> words{};
  words[0] = chip_command(kReadRegisters, 0);
  words[1] = chip_command(kStreamPort, 0xF0);
  words[64] = chip_command(kWriteRegisters, 0);
  words[65] = 0xFFFF;
  words[66] = kEndOfList;
  return words;
}();

_ksq_lock sending;    // guards the answers
_ksq_lock switching;  // guards whether it is enabled
_ksq_semaphore ready, answered;
bool is_ready, is_enabled;
bool is_late;  // switched on, but not ready in time, or not any more
u16 commands[kWords], results[kWords];

_ksq_queue frames;
volatile bool has_overflown;
u32 most_queued;

void kls_sample_received(const void* payload, u32 length) {
  KelsundFrame frame;
  if (length < sizeof frame) return;
  std::memcpy(&frame, payload, sizeof frame);
  frame.is_held = merva_hold_active();
  if (KSQ_queue_try_add(&frames, &frame) != KSQ_ST_OK &&
      !std::exchange(const_cast<bool&>(has_overflown), true))
    kelsund_count(kKelsundOverflows);
  most_queued = std::max(most_queued, KSQ_queue_count(&frames));
  kelsund_errors[kKelsundMostQueued].count = std::max<u32>(kelsund_errors[kKelsundMostQueued], most_queued);
}

void kls_rx_handler(const void* payload, u32 length, u32 opcode, u32) {
  if (opcode == kKelsundFrameFetched) return kls_sample_received(payload, length);
  if (opcode > kKelsundFrameFetched) return;
  if (opcode == kKelsundCommandList)
    std::memcpy(results, payload, std::min<std::size_t>(length, sizeof results));
  ignore(KSQ_semaphore_signal(&answered));
}

// Whoever has waited for it in vain goes on from the chip's thread.
constexpr u8 kLinkIsReady = 0xFF;  // in place of a frame's last mark
void kls_ep_ready(u32 is_registered) {
  is_ready = is_registered;
  if (!is_ready) {
    is_late |= std::exchange(is_enabled, false);  // who was started again has forgotten what we told him
    return;
  }
  ignore(KSQ_semaphore_signal(&ready));
  static constexpr KelsundFrame kNotice{.is_held = kLinkIsReady};
  if (is_late) ignore(KSQ_queue_try_add(&frames, &kNotice));
}

void kls_send(u32 opcode, const void* data, u32 length) {
  constexpr s64 kPatience = 1'000'000;  // microseconds
  if (!is_ready) KSQ_abort("[kls]: endpoint not ready");
  const LockGuard guard(sending);
  ignore(KSQ_semaphore_try(&answered));  // of an answer that came twice
  if (iop_smd_write_vec(kCoprocessorDevice, data, length, opcode)) KSQ_abort("[kls]: wqn_comm_send error");
  if (KSQ_semaphore_wait_timeout(&answered, kPatience) != KSQ_ST_OK)
    KSQ_abort("[kls]: wqn_comm_send timeout");
}
void kls_send(u32 opcode, u16 value) { kls_send(opcode, &value, sizeof value); }

bool switch_on() {
  constexpr s64 kPatience = 10'000;
  if (!is_late) coprocessor_hold();
  is_late = false;
  while (!is_ready && !is_late) is_late = KSQ_semaphore_wait_timeout(&ready, kPatience) != KSQ_ST_OK;
  if (is_late) return false;
  struct {
    u16 units = kKelsundFrameUnits;
    std::array<u16, 2 * kKelsundFrameUnits> words = kFrameCommands;
  } frame_list;
  kls_send(kKelsundBufferSize, kKelsundCommandUnits);
  kls_send(kKelsundFrameList, &frame_list, sizeof frame_list);
  kls_send(kKelsundCommands, 1);
  kls_send(kKelsundStream, 1);
  return true;
}
}  // namespace

bool kls_ep_attach() {
  return KSQ_queue_init(&frames, kQueuedFrames, sizeof(KelsundFrame)) == KSQ_ST_OK &&
         wqn_comm_ep_attach(kCoprocessorDevice, kls_rx_handler, kls_ep_ready) == 0;
}

CommStatus kls_link_enable(bool on) {
  const auto is_done = [on] { return is_enabled == on && (on || !is_late); };
  if (is_done()) return CommStatus::ok;
  if (!KSQ_are_interrupts_enabled())
    return CommStatus::failed;  // the watchdog asks; what is late goes on by itself
  const LockGuard guard(switching);
  if (is_done()) return CommStatus::ok;
  if (on) {
    if (!switch_on()) return CommStatus::failed;
  } else {
    if (std::exchange(is_enabled, false)) kls_send(kKelsundStream, 0);
    is_late = false;
    coprocessor_release();
  }
  is_enabled = on;
  return CommStatus::ok;
}
bool kls_link_is_enabled() { return is_enabled; }

std::span<u16> kls_command_words() {
  std::ranges::fill(commands, u16{0});
  return std::span(commands).first(kWords - 6);  // behind them come the end and the checksums
}

bool kls_exchange(u32 words) {
  const u32 end = (words + 1) & ~1u, size = end + 6;
  commands[end] = kEndOfList;
  std::ranges::fill(results, u16{0});
  kls_send(kKelsundCommandList, commands, size * sizeof commands[0]);
  return is_answered(std::span(commands).first(size), std::span(results).first(size));
}
std::span<const u16> kls_result_words() { return results; }

void kls_frame_await(KelsundFrame* frame) {
  for (;;) {
    ignore(KSQ_queue_remove(&frames, frame));
    if (frame->is_held != kLinkIsReady) return;
    if (is_late) ignore(kls_link_enable(true));
  }
}
void kls_queue_drain() {
  while (KSQ_queue_try_remove(&frames, nullptr) == KSQ_ST_OK) {
  }
}
bool kls_take_overflow() { return std::exchange(const_cast<bool&>(has_overflown), false); }
const u16* kls_frame_commands() { return kFrameCommands.data(); }
