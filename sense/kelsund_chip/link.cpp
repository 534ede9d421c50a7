#include "sense/kelsund_chip/link.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "kernel/crash.h"
#include "kernel/threads/queue.h"
#include "kernel/threads/semaphore.h"
#include "sense/coprocessor/link/control.h"
#include "sense/coprocessor/link/wqn_comm.h"
#include "sense/kelsund_chip/errors.h"
#include "sense/merva/device/reports.h"

namespace {
constexpr u32 kFrameQueueSize = 16, kCommandBufferWordCount = 2 * kKelsundMaxCommandWordPairCount;

// Commands that fetch a frame: the status, which is cleared by reading, and the samples.
constexpr auto kFrameCommands = [] {
  std::array<u16, 2 * kKelsundFrameWordPairCount> words{};
  words[0] = chip_command(kReadRegisters, 0);
  words[1] = chip_command(kStreamFromPort, 0xF0);
  words[64] = chip_command(kWriteRegisters, 0);
  words[65] = 0xFFFF;
  words[66] = kEndOfCommands;
  return words;
}();

_ksq_semaphore ready, answered;
bool is_on;  // this link keeps the second coprocessor switched on
volatile bool is_ready;
// `start_count` counts the starts of the second coprocessor. `configured_start` is its value when the coprocessor
// received the frame commands, which are lost when it restarts.
volatile u32 start_count = 1;
u32 configured_start;
u16 commands[kCommandBufferWordCount], results[kCommandBufferWordCount];

_ksq_queue frames;
volatile bool has_overflowed;

void kls_sample_received(const void* payload, u32 length) {
  KelsundFrame frame;
  if (length < sizeof frame) return;
  std::memcpy(&frame, payload, sizeof frame);
  frame.is_held = merva_hold_active();
  if (KSQ_queue_try_add(&frames, &frame) != KSQ_ST_OK &&
      !std::exchange(const_cast<bool&>(has_overflowed), true))
    kelsund_count_error(kKelsundOverflows);
  static SaturatingCounter max_queued;  // since the image started
  // If the thread was waiting, it has already received this frame, which counts nevertheless.
  const u32 queued = std::max(KSQ_queue_count(&frames), 1u);
  kelsund_errors[kKelsundMaxQueuedFrames].raise_to(queued);
  kelsund_statistics[kKelsundMaxQueuedFrames].count += max_queued.raise_to(queued);
}

void kls_rx_handler(const void* payload, u32 length, u32 opcode, u32) {
  if (opcode == kKelsundFrameFetched) {
    kls_sample_received(payload, length);
    return;
  }
  if (opcode > kKelsundFrameFetched) return;
  if (opcode == kKelsundCommandList)
    std::memcpy(results, payload, std::min<std::size_t>(length, sizeof results));
  ignore(KSQ_semaphore_signal(&answered));
}

void kls_ep_ready(u32 is_registered) {
  if (!is_registered) start_count = start_count + 1;
  is_ready = is_registered;
  ignore(KSQ_semaphore_signal(is_registered ? &ready : &answered));
  if (is_registered && kls_link_is_connecting()) kls_wake();
}

// Returns false if the second coprocessor does not answer or was restarted.
bool kls_send(u32 opcode, const void* data, u32 length) {
  constexpr s64 kTimeout = 1'000'000;  // in microseconds
  const u32 start = start_count;
  ignore(KSQ_semaphore_try(&answered));  // discards an old signal, which would count as the answer
  if (!is_ready) return false;
  const bool is_sent = iop_smd_write_vec(kCoprocessorDevice, data, length, opcode) == 0;
  const bool is_answered = is_sent && KSQ_semaphore_wait_timeout(&answered, kTimeout) == KSQ_ST_OK;
  if (start_count != start) return false;
  if (!is_sent) KSQ_abort("[kls]: wqn_comm_send error");
  if (!is_answered) KSQ_abort("[kls]: wqn_comm_send timeout");
  return true;
}
bool kls_send(u32 opcode, u16 value) { return kls_send(opcode, &value, sizeof value); }
bool kls_stream_enable(bool on) { return kls_send(kKelsundEnableStream, on); }

bool await_chip_ready() {
  constexpr s64 kTimeout = 10'000;
  while (!is_ready)
    if (KSQ_semaphore_wait_timeout(&ready, kTimeout) != KSQ_ST_OK) return false;
  return true;
}

bool configure_coprocessor() {
  struct {
    u16 units = kKelsundFrameWordPairCount;
    std::array<u16, 2 * kKelsundFrameWordPairCount> words = kFrameCommands;
  } frame_list;
  const u32 current_start = start_count;
  if (!kls_send(kKelsundBufferSize, kKelsundMaxCommandWordPairCount) ||
      !kls_send(kKelsundFrameFetchCommands, &frame_list, sizeof frame_list) ||
      !kls_send(kKelsundEnableCommandLists, 1) || !kls_stream_enable(true))
    return false;
  configured_start = current_start;
  return kls_link_is_enabled();
}
}  // namespace

bool kls_ep_attach() {
  return KSQ_queue_init(&frames, kFrameQueueSize, sizeof(KelsundFrame)) == KSQ_ST_OK &&
         wqn_comm_ep_attach(kCoprocessorDevice, kls_rx_handler, kls_ep_ready) == 0;
}

bool kls_link_is_enabled() { return configured_start == start_count; }
bool kls_link_is_connecting() { return is_on && !kls_link_is_enabled(); }

CommStatus kls_link_enable(bool on) {
  if (on) {
    if (!std::exchange(is_on, true)) add_coprocessor_user();
    return ok_if(kls_link_is_enabled() || (await_chip_ready() && configure_coprocessor()));
  }
  if (!is_on) return CommStatus::ok;
  if (kls_link_is_enabled()) kls_stream_enable(false);
  is_on = false;
  remove_coprocessor_user();
  return CommStatus::ok;
}

std::span<u16> kls_command_words() {
  std::ranges::fill(commands, u16{0});
  // The commands are followed by the end marker and the checksums.
  return std::span(commands).first(kCommandBufferWordCount - 6);
}

KelsundExchangeResult kls_exchange(u32 words) {
  const u32 end = (words + 1) & ~1u, size = end + 6;
  commands[end] = kEndOfCommands;
  std::ranges::fill(results, u16{0});
  if (!kls_send(kKelsundCommandList, commands, size * sizeof commands[0]))
    return KelsundExchangeResult::unavailable;
  return has_valid_checksums(std::span(commands).first(size), std::span(results).first(size))
             ? KelsundExchangeResult::valid
             : KelsundExchangeResult::invalid;
}
std::span<const u16> kls_result_words() { return results; }

// Marks a queue entry without a frame, which only wakes the thread; frames have 0 or 1 in `is_held`.
constexpr u8 kWakeMarker = 0xFF;
bool kls_wait_for_frame(KelsundFrame* frame) {
  ignore(KSQ_queue_remove(&frames, frame));
  return frame->is_held != kWakeMarker;
}
bool kls_wake() {
  static constexpr KelsundFrame kWakeFrame{.is_held = kWakeMarker};
  return KSQ_queue_try_add(&frames, &kWakeFrame) == KSQ_ST_OK;
}
void kls_queue_drain() {
  while (KSQ_queue_try_remove(&frames, nullptr) == KSQ_ST_OK) {
  }
  if (is_ready && kls_link_is_connecting()) kls_wake();
}
bool kls_test_and_clear_overflow() { return std::exchange(const_cast<bool&>(has_overflowed), false); }
const u16* kls_frame_commands() { return kFrameCommands.data(); }
