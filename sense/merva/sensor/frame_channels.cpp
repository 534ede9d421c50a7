#include "sense/merva/sensor/frame_channels.h"

#include <cstring>

#include "kernel/memory/cache.h"
#include "sense/front_ends/command_words.h"
#include "sense/merva/sensor/rate.h"
#include "sense/merva/sensor/registers.h"
#include "sense/platform/devices.h"

namespace {
constexpr u32 kFrameChannel = 1, kBatchTriggerChannel = 2;
constexpr u32 kFrameWordCount = sizeof(merva_frame) / sizeof(u32);
constexpr u16 kFetchFrameCommand = chip_command(kStreamFromPort, 3),
              kSetRateCommand = chip_command(kWriteRegisters, kMervaRateRegister);

alignas(64) u16 commands[kMervaBatchSize][2 * kFrameWordCount];
struct alignas(64) {  // shares no cache line with other data
  u32 words[kMervaBatchSize * kFrameWordCount];
} frame_ring;
alignas(64) u32 wake_command = kSetRateCommand | merva_rate_mask(kMervaTurningFrameRateIndex) << 16;
alignas(64) u32 wake_answer;

void load_commands(bool in_batches) {
  const u32 options = in_batches ? KSQ_SCM_CONTINUES : 0u;
  ignore(_ksq_dev_attach_buffer(&crown_sequencer, kFrameChannel, reinterpret_cast<u32*>(commands),
                                kFrameWordCount, options));
}

// A single frame ends with the first of these events, a batch with the second one, which a full ring causes.
constexpr KSQ_scm_event kFrameEvent = KSQ_SCM_THRESHOLD, kBatchEvent = KSQ_SCM_DONE;

void finish(u32 frames, KSQ_scm_event event) {
  ignore(_ksq_scm_result_consume(&crown_sequencer, kFrameChannel, frames));
  ignore(_ksq_scm_arm_interrupt(&crown_sequencer, kFrameChannel, event));
}

void enable_wake_timer(bool on) {
  constexpr u32 kPeriod = 0x2000;  // in 1/32768 s, the unit of this sequencer's timers
  ignore(_ksq_scm_set_aux_word(&crown_sequencer, kBatchTriggerChannel, on, kPeriod));
}
}  // namespace

bool merva_start_frame_channels() {
  constexpr u32 kParameter = 15;
  KSQ_cache_clean(&wake_command, sizeof wake_command);
  const auto succeeds = [](KSQ_status status) { return status == KSQ_ST_OK; };
  return merva_channel_configure(kBatchTriggerChannel) &&
         succeeds(_ksq_dev_attach_buffer(&crown_sequencer, kBatchTriggerChannel, &wake_command, 1)) &&
         succeeds(
             _ksq_scm_set_result_ring(&crown_sequencer, kBatchTriggerChannel, &wake_answer, 1, 1, 1, 0)) &&
         succeeds(_ksq_scm_enable_channel(&crown_sequencer, kBatchTriggerChannel, true)) &&
         merva_channel_configure(kFrameChannel, kParameter) &&
         succeeds(_ksq_scm_set_trigger_mode(&crown_sequencer, kFrameChannel, true, false));
}

// Enables the channel that fetches frames. If `in_batches` is set, the commands for the last frame of a batch also stop
// the chip.
void merva_open_frame_channels(bool in_batches, scm_handler done) {
  const u32 room = in_batches ? kMervaBatchSize : 2;
  std::memset(commands, 0, sizeof commands);
  for (auto& frame : commands) frame[0] = kFetchFrameCommand;
  if (in_batches) {
    commands[kMervaBatchSize - 1][1] = kSetRateCommand;
    commands[kMervaBatchSize - 1][2] = kMervaStoppedRate;
  }
  KSQ_cache_clean(commands, sizeof commands);
  load_commands(in_batches);
  ignore(_ksq_scm_set_result_ring(&crown_sequencer, kFrameChannel, frame_ring.words, room * kFrameWordCount,
                                  kFrameWordCount, 1, 0));
  ignore(_ksq_scm_attach_handler(&crown_sequencer, kFrameChannel, in_batches ? kBatchEvent : kFrameEvent, 1,
                                 done, nullptr));
  ignore(_ksq_scm_enable_channel(&crown_sequencer, kFrameChannel, true));
}

void merva_start_batches() { enable_wake_timer(true); }

void merva_close_frame_channels() {
  enable_wake_timer(false);
  ignore(_ksq_scm_disarm_interrupts(&crown_sequencer,
                                    kFrameChannel));  // merva_open_frame_channels() arms them again
  ignore(_ksq_scm_enable_channel(&crown_sequencer, kFrameChannel, false));
}

void merva_pop_frame(merva_frame& frame) {
  std::memcpy(&frame, scm_next_result(&crown_sequencer, kFrameChannel).data(), sizeof frame);
  finish(1, kFrameEvent);
}

void merva_pop_frame_batch(merva_frame (&frames)[kMervaBatchSize]) {
  KSQ_dcache_invalidate(frame_ring.words, sizeof frame_ring.words);
  std::memcpy(frames, frame_ring.words, sizeof frames);
}

void merva_prepare_frame_batch(bool immediately) {
  load_commands(true);
  finish(kMervaBatchSize, kBatchEvent);
  ignore(_ksq_scm_result_consume(&crown_sequencer, kBatchTriggerChannel, 1));
  if (immediately) ignore(_ksq_scm_run(&crown_sequencer, kBatchTriggerChannel));
}

void merva_send_with_frame(u16 command, u16 value) {
  commands[0][1] = command;
  commands[0][2] = value;
  KSQ_cache_clean(commands[0], sizeof commands[0]);
}
