// Notifies the owners of a sequencer's channels of events, and handles errors of the sequencer.
#include <bit>

#include "kernel/core/interrupts.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/drivers/scm/driver.h"

namespace sequencer {
namespace {

// Enables or disables the interrupt for one event. Each report of an event disables its interrupt.
void set_event_interrupt(Control& control, u32 event, bool on) {
  if (event == KSQ_SCM_DONE)
    control.done_interrupt = on;
  else
    control.threshold_interrupt = on;
}

template <typename Events>
void handle_channel_events(Sequencer& scm, KSQ_scm_event event) {
  constexpr u32 kCounting = 0x5555'5555;
  for (u32 events = read<Events>(scm).word & kCounting; events; events &= events - 1) {
    const u32 channel = static_cast<u32>(std::countr_zero(events)) / 2;
    if (channel >= scm.channels) break;
    change_control_register(scm, channel,
                            [event](Control& control) { set_event_interrupt(control, event, false); });
    if (event == KSQ_SCM_THRESHOLD)
      modify<Mode>(
          scm, [](Mode& mode) { mode.set = 1; }, at(channel));
    call_handler(scm, channel, event);
  }
}

// Returns the channel with the latest error.
u32 find_failed_channel(const Sequencer& scm) {
  u32 failed = kNoScmChannel;
  u64 latest = 0;
  for (u32 channel = 0; channel < scm.channels; ++channel)
    if (const u64 time = read_two_words<ErrorTime>(scm, at(channel)); time > latest) {
      latest = time;
      failed = channel;
    }
  return failed;
}
}  // namespace

void call_handler(Sequencer& scm, u32 channel, KSQ_scm_event event) {
  const scm_channel* const state = scm.table[channel];
  if (!state) return;
  if (const auto [handler, context] = state->events[event]; handler) handler(&scm, channel, context);
}

void handle_threshold_interrupt(void* scm) {
  handle_channel_events<ThresholdEvents>(*static_cast<Sequencer*>(scm), KSQ_SCM_THRESHOLD);
}
void handle_done_interrupt(void* scm) {
  handle_channel_events<DoneEvents>(*static_cast<Sequencer*>(scm), KSQ_SCM_DONE);
}

void handle_error_interrupt(void* device) {
  Sequencer& scm = *static_cast<Sequencer*>(device);
  set_sequencer_enabled(scm, false);
  ignore(KSQ_interrupt_disable(scm.error_line));
  const Error error = read_error(scm);
  const u32 channel = find_failed_channel(scm);
  const u32 kind = error.second_kind ? KSQ_SCM_SECOND_ERROR : KSQ_SCM_ERROR;
  const KSQ_status status = error.unanswered ? KSQ_ST_UNKNOWN_STATE : KSQ_ST_TIMED_OUT;
  const u64 detail = error.word & ~u64{3};
  if (scm.on_error && scm.on_error(&scm, channel, scm.error_context, kind, status, detail) & 1) return;
  KSQ_abort("SCMErr:0x%llx,%u", static_cast<unsigned long long>(error.word), channel);
}
}  // namespace sequencer

using namespace sequencer;

KSQ_status _ksq_scm_attach_handler(Sequencer* scm, u32 channel, u32 event, u32 threshold, scm_handler handler,
                                   void* context) {
  if (event >= KSQ_SCM_EVENTS) return KSQ_ST_INVALID;
  {
    const UnmeasuredInterruptGuard off;
    scm->table[channel]->events[event] = {handler, context};
  }
  if (event == KSQ_SCM_ABORT) return KSQ_ST_OK;
  if (event == KSQ_SCM_THRESHOLD)
    if (const KSQ_status status = _ksq_scm_set_threshold(scm, channel, threshold)) return status;
  change_control_register(*scm, channel,
                          [&](Control& control) { set_event_interrupt(control, event, handler); });
  return KSQ_ST_OK;
}

KSQ_status _ksq_scm_set_threshold(Sequencer* scm, u32 channel, u32 entries) {
  if (entries > 255) return KSQ_ST_INVALID;
  change_control_register(*scm, channel, [entries](Control& control) { control.threshold = entries; });
  return KSQ_ST_OK;
}

KSQ_status _ksq_scm_arm_interrupt(Sequencer* scm, u32 channel, u32 event) {
  if (event > KSQ_SCM_DONE) return KSQ_ST_INVALID;
  change_control_register(*scm, channel,
                          [event](Control& control) { set_event_interrupt(control, event, true); });
  return KSQ_ST_OK;
}

KSQ_status _ksq_scm_disarm_interrupts(Sequencer* scm, u32 channel) {
  change_control_register(*scm, channel,
                          [](Control& control) { control.threshold_interrupt = control.done_interrupt = 0; });
  return KSQ_ST_OK;
}

KSQ_status _ksq_scm_get_error_status(Sequencer* scm, u64* status) {
  if (!status) return KSQ_ST_INVALID;
  *status = read_error(*scm).word;
  return KSQ_ST_OK;
}

KSQ_status _ksq_scm_get_active_channel(Sequencer* scm, u32* channel) {
  const ActiveChannel active = read<ActiveChannel>(*scm);
  if (!active.valid) return KSQ_ST_NOT_READY;
  *channel = active.channel;
  return KSQ_ST_OK;
}
