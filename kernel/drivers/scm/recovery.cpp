// Recovers a sequencer whose serial link has failed during a run. First, the driver removes the channel at which the
// sequencer has stalled. If this does not help, all running channels are halted, their ring positions are saved, and
// they are restarted.
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/drivers/scm/driver.h"

namespace sequencer {
namespace {

void halt(Sequencer& scm, u32 channel) {
  scm_channel* const state = scm.table[channel];
  if (!state || state->halted) return;
  state->saved_position = read_two_words<RingPosition>(scm, at(channel));
  state->saved_consumer = read_two_words<RingConsumer>(scm, at(channel));
  state->halted = true;
}

// Returns a bit for each halted channel.
u32 halt_running_channels(Sequencer& scm) {
  Halt halted;
  u32 channels = 0;
  for (u32 channel = 0; channel < scm.channels; ++channel) {
    if (is_ready(scm, channel)) continue;
    halt(scm, channel);
    channels |= 1u << channel;
  }
  halted.requested = 1;
  halted.channels = channels;
  write(scm, halted);
  return channels;
}

bool disable_channel(const Sequencer& scm, u32 channel) {
  change_control_register(scm, channel, [](Control& control) { control.enabled = 0; });
  return wait_until(scm.microsecond_ticks, [&] { return is_ready(scm, channel); });
}

void abort_link(const Sequencer& scm) {
  const auto set = [&](bool on) {
    modify<SequencerControl>(scm, [on](SequencerControl& block) { block.abort = block.abort_2 = on; });
  };
  set(true);
  ignore(_ksq_dev_control(scm.parent, KSQ_DEV_RESET));
  set(false);
  modify<Halt>(scm, [](Halt& halt) { halt.requested = 0; });
}
}  // namespace

void recover(void* device) {
  Sequencer& scm = *static_cast<Sequencer*>(device);
  modify<Halt>(scm, [](Halt& halt) { halt.requested = 1; });
  wait_until(scm.limit_ticks, [&] { return read<Halt>(scm).requested; });
  const SequencerControl before = read<SequencerControl>(scm);
  modify<SequencerControl>(scm, [](SequencerControl& block) { block.enabled = 0; });

  u32 active = kNoScmChannel;
  const bool has_active = _ksq_scm_get_active_channel(&scm, &active) == KSQ_ST_OK && active < scm.channels;
  const u32 halted = has_active && disable_channel(scm, active) ? 0 : halt_running_channels(scm);
  abort_link(scm);

  const scm_channel* const state = has_active ? scm.table[active] : nullptr;
  if (scm.on_error)
    scm.on_error(&scm, active, scm.error_context, has_active ? KSQ_SCM_CHANNEL_STALLED : KSQ_SCM_STALLED,
                 KSQ_ST_UNKNOWN_STATE, state ? reinterpret_cast<u64>(state->sequence) : 0);
  for (u32 channel = 0; channel < scm.channels; ++channel)
    if (halted >> channel & 1) call_handler(scm, channel, KSQ_SCM_ABORT);
  if (!halted && has_active) call_handler(scm, active, KSQ_SCM_ABORT);
  write(scm, before);
}

}  // namespace sequencer
