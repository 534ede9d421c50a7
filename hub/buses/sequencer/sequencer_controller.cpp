#include "hub/buses/sequencer/sequencer_controller.h"

#include <algorithm>

#include "hub/buses/register_port.h"
#include "hub/framework/log.h"
#include "hub/framework/run_loops/pulse_monitor.h"
#include "hub/framework/time.h"
#include "kernel/core/interrupts.h"
#include "kernel/crash.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/memory/cache.h"
#include "kernel/threads/semaphore.h"

namespace {
constexpr u32 kTimestampWordCount = 2, kTimestampHighMask = 0x3F'FFFF;
constexpr u32 kPinInUseStatus = 0x800, kPinOffStatus = 0x80B;

// Stops the image after an error. The sequencer only refuses invalid calls, which are a bug in this code.
void assert_ok(KSQ_status status, const char* file = __builtin_FILE(), u32 line = __builtin_LINE()) {
  if (KSQ_ST_IS_ERROR(status)) HMX_assert_fail(status, file, line);
}

KSQ_status wake(void* semaphore) { return KSQ_semaphore_signal(static_cast<_ksq_semaphore*>(semaphore)); }

// Must be called after a failed transfer, which may have blocked its run loop for a long time. Otherwise, the monitor
// could stop the image when several such transfers follow each other.
void restart_pulse_monitor() {
  HMX_pulse_monitor_pause();
  HMX_pulse_monitor_resume();
}
}  // namespace

void SequencerController::attachChannel(HMXBusChannel& channel) {
  if (!channel.state) channel.state = new SCMChannelState;
}

void SequencerController::apply_configuration(HMXBusChannel& channel,
                                              const scm_channel_config& configuration) {
  if (!has_event_hook_) {
    has_event_hook_ = true;
    sequencer_.error_context = this;
    sequencer_.on_error = logDeviceEvent;
  }
  scm_channel_config complete = configuration;
  complete.timestamps = true;
  assert_ok(_ksq_scm_configure_channel(&sequencer_, channel.channel, &complete));
  channel.state->is_configured = true;
}

u32 SequencerController::logDeviceEvent(Sequencer*, u32 channel, void* controller, u32, KSQ_status status,
                                        u64 detail) {
  SequencerController& self = *static_cast<SequencerController*>(controller);
  self.last_events[self.events++ % std::size(self.last_events)] = {HMX_get_time(), status, channel, detail};
  // 0: the error is not handled here, so the sequencer's driver stops the image if it cannot recover.
  return 0;
}

void SequencerController::setBuffers(HMXBusChannel& channel, std::span<std::byte> program,
                                     std::span<std::byte> results) {
  channel.state->program.set_memory(program);
  channel.state->results.set_memory(results);
}

void SequencerController::load(HMXBusChannel& channel, HMXSequence sequence, SCMChannelState::Mode mode,
                               u32 frames, HMXCompletionCallback completion) {
  SCMChannelState& state = *channel.state;
  if (!state.is_configured) configureBus(channel, &channel.bus_setup);
  if (channel.owner->configuration.debug & HMXRegisterPortConfig::kLogSequences)
    DumpSequence(*channel.owner, sequence);
  assert_ok(_ksq_scm_enable_channel(&sequencer_, channel.channel, false));
  state.mode = mode;
  state.frames = frames;
  state.collected = 1;
  state.frame_units = resultWordCount(channel, sequence);
  state.completion = completion;
  state.needs_recovery = false;
  const std::span<u32> program =
      state.program.reserve(sizeof(u32) * u64{programWordCount(channel, sequence)});
  encodeProgram(channel, sequence, program);
  KSQ_cache_clean(program.data(), program.size_bytes());
  state.results.reserve(u64{resultFrameBytes(channel, sequence)} * frames);
  attach_memory(channel);
  register_callbacks(channel);
}

u32 SequencerController::resultFrameBytes(HMXBusChannel& channel, HMXSequence sequence) {
  return (resultWordCount(channel, sequence) + kTimestampWordCount) * static_cast<u32>(sizeof(u32));
}

void SequencerController::attach_memory(HMXBusChannel& channel) {
  const SCMChannelState& state = *channel.state;
  const std::span<u32> program = state.program.words(), ring = state.results.words();
  assert_ok(
      _ksq_dev_attach_buffer(&sequencer_, channel.channel, program.data(), static_cast<u32>(program.size())));
  assert_ok(_ksq_scm_set_result_ring(&sequencer_, channel.channel, ring.data(), static_cast<u32>(ring.size()),
                                     state.frame_units, state.frames, 0));
}

void SequencerController::register_callbacks(HMXBusChannel& channel) {
  installErrorHandler(channel, on_transfer_failed, &channel);
  assert_ok(_ksq_scm_attach_handler(&sequencer_, channel.channel, KSQ_SCM_THRESHOLD, channel.state->collected,
                                    completed, &channel));
}

void SequencerController::completed(Sequencer*, u32, void* channel) {
  static_cast<HMXBusChannel*>(channel)->state->completion();
}

void SequencerController::on_transfer_failed(Sequencer*, u32, void* channel) {
  SCMChannelState& state = *static_cast<HMXBusChannel*>(channel)->state;
  state.needs_recovery = true;
  state.completion();
}

void SequencerController::startOneShot(HMXBusChannel& channel, HMXSequence sequence,
                                       HMXCompletionCallback completion) {
  load(channel, sequence, SCMChannelState::kOneShot, 1, completion);
  setEnabled(channel, true);
}

void SequencerController::startTriggered(HMXBusChannel& channel, HMXSequence sequence, u32 frames,
                                         u32 trigger, HMXCompletionCallback completion) {
  load(channel, sequence, SCMChannelState::kTriggered, frames, completion);
  channel.state->trigger = trigger;
  arm_trigger(channel);
  setEnabled(channel, true);
}

void SequencerController::startTimed(HMXBusChannel& channel, HMXSequence sequence, u32 period,
                                     HMXCompletionCallback completion) {
  load(channel, sequence, SCMChannelState::kTimed, 1, completion);
  channel.state->period = period;
  arm_timer(channel);
  setEnabled(channel, true);
}

void SequencerController::startTimedRing(HMXBusChannel& channel, HMXSequence sequence, u32 frames, u32 period,
                                         HMXCompletionCallback completion) {
  load(channel, sequence, SCMChannelState::kTimedRing, frames, completion);
  channel.state->period = period;
  arm_timer(channel);
  setEnabled(channel, true);
}

void SequencerController::arm_trigger(HMXBusChannel& channel) {
  assert_ok(_ksq_scm_set_trigger_mode(&sequencer_, channel.channel, true, channel.state->trigger));
  if (channel.pin_controller)
    assert_ok(
        channel.pin_controller->configure(channel.pin, channel.pin_function | kPinInUseStatus, nullptr));
}

void SequencerController::arm_timer(HMXBusChannel& channel) {
  const u64 ticks = u64{sequencer_.tick_rate} * channel.state->period / 1'000'000;
  assert_ok(_ksq_scm_set_aux_word(&sequencer_, channel.channel, true, static_cast<u32>(ticks - 1)));
}

void SequencerController::start(HMXBusChannel& channel) {
  assert_ok(_ksq_scm_run(&sequencer_, channel.channel));
}

void SequencerController::enableChannel(HMXBusChannel& channel, u32 trigger) {
  if (!channel.pin_controller) return;
  if (!channel.state->is_configured) configureBus(channel, &channel.bus_setup);
  channel.state->trigger = trigger;
  arm_trigger(channel);
}

void SequencerController::disableChannel(HMXBusChannel& channel) {
  if (!channel.state->is_configured) return;
  if (channel.pin_controller) {
    stopTrigger(channel);
    assert_ok(channel.pin_controller->configure(channel.pin, kPinOffStatus, nullptr));
  }
  assert_ok(_ksq_scm_enable_channel(&sequencer_, channel.channel, false));
}

// A channel that has failed is enabled only when it is recovered.
void SequencerController::setEnabled(HMXBusChannel& channel, bool on) {
  channel.state->is_enabled = on;
  if (on && channel.state->needs_recovery) return;
  assert_ok(_ksq_scm_enable_channel(&sequencer_, channel.channel, on));
}

void SequencerController::stopTrigger(HMXBusChannel& channel) {
  assert_ok(_ksq_scm_set_trigger_mode(&sequencer_, channel.channel, false, false));
}

void SequencerController::flush(HMXBusChannel& channel) {
  assert_ok(_ksq_scm_result_restart(&sequencer_, channel.channel, nullptr));
}

void SequencerController::set_frames_per_interrupt(HMXBusChannel& channel, u32 frames) {
  channel.state->collected = frames;
  assert_ok(_ksq_scm_set_threshold(&sequencer_, channel.channel, frames));
}

void SequencerController::stop(HMXBusChannel& channel) {
  SCMChannelState& state = *channel.state;
  if (!state.is_configured) return;
  setEnabled(channel, false);
  if (state.mode == SCMChannelState::kTimed || state.mode == SCMChannelState::kTimedRing)
    assert_ok(_ksq_scm_set_aux_word(&sequencer_, channel.channel, false, 0));
  u32 frames = 0;
  assert_ok(_ksq_scm_result_count(&sequencer_, channel.channel, &frames));
  if (frames) assert_ok(_ksq_scm_result_consume(&sequencer_, channel.channel, frames));
  installErrorHandler(channel, nullptr, nullptr);
  state.mode = SCMChannelState::kIdle;
  state.needs_recovery = false;
}

void SequencerController::recover(HMXBusChannel& channel) {
  SCMChannelState& state = *channel.state;
  // The channel's user may have stopped the channel after the failure.
  if (state.mode == SCMChannelState::kIdle) return;
  const InterruptGuard off;
  if (state.needs_recovery) {
    const u64 start = HMX_get_time();
    state.failures.count(KSQ_ST_CHANNEL_FAILED);
    state.needs_recovery = false;
    if (state.mode != SCMChannelState::kTriggered && state.mode != SCMChannelState::kTimedRing)
      KSQ_abort("SCM error for unhandled channel type %d", state.mode);
    attach_memory(channel);
    register_callbacks(channel);
    if (state.mode == SCMChannelState::kTriggered)
      arm_trigger(channel);
    else
      arm_timer(channel);
    if (state.is_enabled) assert_ok(_ksq_scm_enable_channel(&sequencer_, channel.channel, true));
    state.recoveries[state.next_recovery] = {start, HMX_get_time()};
    state.next_recovery ^= 1;
  }
  assert_ok(_ksq_scm_arm_interrupt(&sequencer_, channel.channel, KSQ_SCM_THRESHOLD));
}

u32 SequencerController::fetchResult(HMXBusChannel& channel, HMXSequence sequence,
                                     std::span<std::byte> result, u64* time) {
  SCMChannelState& state = *channel.state;
  ++state.fetches;
  u32 frames = 0;
  if (state.mode != SCMChannelState::kIdle)
    assert_ok(_ksq_scm_result_count(&sequencer_, channel.channel, &frames));
  if (!frames) return 0;
  const std::span<const u32> frame = scm_next_result(&sequencer_, channel.channel);
  if (time) *time = HMX_ticks_to_us(u64{frame[0] & kTimestampHighMask} << 32 | frame[1]);
  std::ranges::copy(frame.first(std::min(frame.size(), state.last_frame.size())), state.last_frame.begin());
  decodeResults(channel, sequence, frame.subspan(kTimestampWordCount), result);
  assert_ok(_ksq_scm_result_consume(&sequencer_, channel.channel, 1));
  return 1;
}

KSQ_status SequencerController::transfer(HMXBusChannel& channel, HMXSequence sequence,
                                         std::span<std::byte> result) {
  if (!channel.owner) return KSQ_ST_INVALID;
  SCMChannelState& state = *channel.state;
  _ksq_semaphore ended;
  ignore(KSQ_semaphore_init(&ended));
  startOneShot(channel, sequence, {wake, &ended});
  KSQ_status status = _ksq_scm_run(&sequencer_, channel.channel);
  if (!KSQ_ST_IS_ERROR(status))
    status = KSQ_semaphore_wait_timeout(&ended, channel.owner->configuration.max_transfer_time);
  if (state.needs_recovery) status = KSQ_ST_CHANNEL_FAILED;
  if (KSQ_ST_IS_ERROR(status)) restart_pulse_monitor();
  if (status == KSQ_ST_TIMED_OUT && resets_after_timeout_)
    ignore(_ksq_dev_control(&sequencer_, KSQ_DEV_RESET, 1));
  if (KSQ_ST_IS_ERROR(status)) {
    // The interrupt for the result is still enabled. It can also occur while the next transfer changes the result ring,
    // and would end that transfer before its result is there.
    assert_ok(_ksq_scm_disarm_interrupts(&sequencer_, channel.channel));
    state.recordError(status, sequence);
    std::ranges::fill(result, std::byte{});
  } else {
    fetchResult(channel, sequence, result, nullptr);
  }
  stop(channel);
  ignore(_ksq_semaphore_destroy(&ended));
  state.program.release();
  state.results.release();
  return status;
}

void ProgramWriter::write(u32 word) {
  if (used_ == words_.size()) HMX_assert_fail(used_);
  words_[used_++] = word;
}

void DumpSequence(const HMXRegisterPort& port, HMXSequence sequence) {
  const u32 bits = 8 * port.configuration.address_bytes;
  for (const HMXSequenceItem& item : sequence) {
    u32 first = 0;
    switch (item.opcode) {
      case HMXSequenceItem::kRead:
        HMX_log(kLogDebug, "%s: Read      [%02x]", "DumpSequence", item.length);
        break;
      case HMXSequenceItem::kWrite:
        std::memcpy(&first, item.bytes().data(), std::min<std::size_t>(item.length, sizeof first));
        HMX_log(kLogDebug, "%s: Write     [%02x] %02x...", "DumpSequence", item.length, first);
        break;
      case HMXSequenceItem::kSetReadAddress:
        HMX_log(kLogDebug, "%s: ReadReg%02u [%02x]", "DumpSequence", bits, item.address());
        break;
      case HMXSequenceItem::kSetWriteAddress:
        HMX_log(kLogDebug, "%s: WriteReg%02u[%02x]", "DumpSequence", bits, item.address());
        break;
      default: break;
    }
  }
}
