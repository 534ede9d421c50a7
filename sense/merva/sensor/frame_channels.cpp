#include "sense/merva/sensor/frame_channels.h"

#include <cstring>

#include "kernel/memory/cache.h"
#include "sense/front_ends/command_words.h"
#include "sense/merva/sensor/rate.h"
#include "sense/merva/sensor/registers.h"
#include "sense/platform/devices.h"

namespace {
constexpr u32 kFrames = 1, kBatchTrigger = 2;
constexpr u32 kUnits = sizeof(merva_frame) / sizeof(u32);
constexpr u16 kFetch = chip_command(kStreamPort, 3), kSetRate = chip_command(kWriteRegisters, kMervaRate);

alignas(64) u16 commands[kMervaBatch][2 * kUnits];
alignas(64) u32 frame_ring[kMervaBatch * kUnits];
alignas(64) u32 wake_command = kSetRate | merva_rate_mask(kMervaTurningRate) << 16;
alignas(64) u32 wake_answer;

void load_commands(bool in_batches) {
  const u32 options = in_batches ? KSQ_SCM_CONTINUES : 0u;
  ignore(
      _ksq_dev_attach_buffer(&crown_sequencer, kFrames, reinterpret_cast<u32*>(commands), kUnits, options));
}

void finish(u32 frames) {
  ignore(_ksq_scm_result_consume(&crown_sequencer, kFrames, frames));
  ignore(_ksq_scm_arm_interrupt(&crown_sequencer, kFrames, KSQ_SCM_THRESHOLD));
}

void wake_regularly(bool on) {
  constexpr u32 kPeriod = 0x2000;  // in 1/32768 s, the unit of this sequencer's timers
  ignore(_ksq_scm_set_aux_word(&crown_sequencer, kBatchTrigger, on, kPeriod));
}
}  // namespace

bool merva_channels_start() {
  constexpr u32 kParameter = 15;
  KSQ_cache_clean(&wake_command, sizeof wake_command);
  const auto succeeds = [](KSQ_status status) { return status == KSQ_ST_OK; };
  return merva_channel_configure(kBatchTrigger) &&
         succeeds(_ksq_dev_attach_buffer(&crown_sequencer, kBatchTrigger, &wake_command, 1)) &&
         succeeds(_ksq_scm_set_result_ring(&crown_sequencer, kBatchTrigger, &wake_answer, 1, 1, 1, 0)) &&
         succeeds(_ksq_scm_enable_channel(&crown_sequencer, kBatchTrigger, true)) &&
         merva_channel_configure(kFrames, kParameter) &&
         succeeds(_ksq_scm_set_trigger_mode(&crown_sequencer, kFrames, true, false));
}

// Enables the channel that fetches frames. If `in_batches` is set, the commands for the last frame of a batch also stop
// the chip.
void merva_channels_open(bool in_batches, scm_handler done) {
  const u32 frames = in_batches ? kMervaBatch : 1, room = in_batches ? kMervaBatch : 2;
  std::memset(commands, 0, sizeof commands);
  for (auto& frame : commands) frame[0] = kFetch;
  if (in_batches) {
    commands[kMervaBatch - 1][1] = kSetRate;
    commands[kMervaBatch - 1][2] = kMervaStopped;
  }
  KSQ_cache_clean(commands, sizeof commands);
  load_commands(in_batches);
  ignore(_ksq_scm_set_result_ring(&crown_sequencer, kFrames, frame_ring, room * kUnits, kUnits, 1, 0));
  ignore(_ksq_scm_attach_handler(&crown_sequencer, kFrames, KSQ_SCM_THRESHOLD, frames, done, nullptr));
  ignore(_ksq_scm_enable_channel(&crown_sequencer, kFrames, true));
  if (in_batches) wake_regularly(true);
}

void merva_channels_close() {
  wake_regularly(false);
  ignore(_ksq_scm_disarm_interrupts(&crown_sequencer, kFrames));  // merva_channels_open() arms them again
  ignore(_ksq_scm_enable_channel(&crown_sequencer, kFrames, false));
}

void merva_pop_frame(merva_frame& frame) {
  std::memcpy(&frame, scm_next_result(&crown_sequencer, kFrames).data(), sizeof frame);
  finish(1);
}

void merva_pop_batch(merva_frame (&frames)[kMervaBatch]) {
  KSQ_dcache_invalidate(frame_ring, sizeof frame_ring);
  std::memcpy(frames, frame_ring, sizeof frames);
}

void merva_expect_batch(bool at_once) {
  load_commands(true);
  finish(kMervaBatch);
  ignore(_ksq_scm_result_consume(&crown_sequencer, kBatchTrigger, 1));
  if (at_once) ignore(_ksq_scm_run(&crown_sequencer, kBatchTrigger));
}

void merva_send_with_frame(u16 command, u16 value) {
  commands[0][1] = command;
  commands[0][2] = value;
  KSQ_cache_clean(commands[0], sizeof commands[0]);
}
