// Starts and resets a register-transfer sequencer, and controls its power.
#include "kernel/drivers/scm/sequencer.h"

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/method_run.h"
#include "kernel/drivers/power/dev_pmgr.h"
#include "kernel/drivers/scm/driver.h"
#include "kernel/memory/malloc.h"

KSQ_METHODS kSequencerMethods[1] = {method<_ksq_scm_control>};

namespace sequencer {
namespace {

constexpr u64 kWakeRegisterOffset = 0x1000;

void switch_clock(const Sequencer& scm, u32 state) {
  if (scm.clock_gate && scm.gate) ignore(PowerManager::Methods::set_state(scm.clock_gate, scm.gate, state));
}

// Resets the sequencer and keeps the settings of its channels.
KSQ_status reset(Sequencer& scm, bool parent_too) {
  const Registers registers(scm);
  const auto until = [&](auto holds) { return wait_until(scm.limit_ticks, holds); };
  const auto settle = [] { _ksq_delay_ticks(1); };
  modify<Halt>(registers, [](Halt& halt) { halt.requested = 1; });
  if (!until([&] { return read<Halt>(registers).requested; })) return KSQ_ST_TIMED_OUT;

  const SequencerControl before = read<SequencerControl>(registers);
  SequencerControl block = before;
  block.enabled = 0;
  block.reset = 1;
  write(registers, block);
  if (!until([&] { return read<SequencerControl>(registers).reset; }) ||
      !until([&] { return !read<SequencerControl>(registers).enabled; }))
    return KSQ_ST_TIMED_OUT;
  settle();
  block.reset = 0;
  write(registers, block);
  settle();
  if (parent_too) ignore(_ksq_dev_control(scm.parent, KSQ_DEV_RESET));
  modify<Halt>(registers, [](Halt& halt) { halt.requested = 0; });
  write(registers, before);
  return KSQ_ST_OK;
}

KSQ_status start(Sequencer& scm) {
  if (!scm.table) scm.table = static_cast<scm_channel**>(calloc(scm.channels, sizeof *scm.table));
  if (!scm.table) return KSQ_ST_NO_MEMORY;
  KSQ_lock_init(&scm.lock);
  scm.stopped = true;
  scm.users = 0;
  scm.limit_ticks = _ksq_timer_us_to_ticks(scm.time_limit);
  scm.microsecond_ticks = _ksq_timer_us_to_ticks(1);
  if (const KSQ_status status = KSQ_dev_map_registers(&scm)) return status;
  KSQ_interrupt_attach(scm.error_line, handle_error_interrupt, &scm);
  KSQ_interrupt_attach(scm.done_line, handle_done_interrupt, &scm);
  KSQ_interrupt_attach(scm.threshold_line, handle_threshold_interrupt, &scm);
  for (const u32 line : {scm.error_line, scm.done_line, scm.threshold_line})
    ignore(KSQ_interrupt_enable(line));
  if (scm.on_demand_power) power_down(scm);
  return _ksq_scm_control(&scm, KSQ_DEV_WAKE, 0, nullptr);
}

KSQ_status stop(Sequencer& scm) {
  const LockGuard guard(scm.lock);
  scm.stopped = true;
  if (scm.users) return KSQ_ST_NOT_READY;
  if (!scm.on_demand_power && scm.clock_gate && scm.gate) power_down(scm);
  return KSQ_ST_OK;
}

KSQ_status resume(Sequencer& scm) {
  const LockGuard guard(scm.lock);
  if (!scm.on_demand_power)
    if (const KSQ_status status = power_up(scm)) return status;
  scm.stopped = false;
  return KSQ_ST_OK;
}

// Disables channels that a previous start of the image has left enabled. They would write to memory that now has other
// uses.
void disable_unconfigured_channels(const Sequencer& scm) {
  for (u32 channel = 0; channel < scm.channels; ++channel)
    if (!scm.table[channel]) write(scm, Control(), at(channel));
}

void set_abort(const Sequencer& scm, bool on) {
  modify<SequencerControl>(scm, [on](SequencerControl& block) { block.abort = block.abort_2 = on; });
}
}  // namespace

KSQ_status power_up(Sequencer& scm) {
  switch_clock(scm, KSQ_DEVICE_ON);
  ignore(_ksq_dev_control(scm.parent, KSQ_DEV_WAKE));
  write(scm, Configuration{scm.configuration});
  if (scm.has_bit29) modify<SequencerControl>(scm, [](SequencerControl& block) { block.option = 1; });
  disable_unconfigured_channels(scm);
  if (const KSQ_status status = reset(scm, true)) return status;
  if (scm.mode == Sequencer::kNotifiesParent)
    if (const KSQ_status status =
            _ksq_dev_control(scm.parent, KSQ_SCM_CALL_RECOVERY, reinterpret_cast<u64>(&recover), &scm))
      return status;
  set_sequencer_enabled(scm, true);
  return KSQ_ST_OK;
}

void power_down(Sequencer& scm) {
  set_sequencer_enabled(scm, false);
  ignore(_ksq_dev_control(scm.parent, KSQ_DEV_IDLE));
  switch_clock(scm, KSQ_DEVICE_OFF);
}

void set_sequencer_enabled(Sequencer& scm, bool on) {
  modify<SequencerControl>(scm, [on](SequencerControl& block) { block.enabled = on; });
  if (!on) {
    wait_until(scm.limit_ticks, [&] { return read<SequencerControl>(scm).stopped; });
  } else if (scm.mode == Sequencer::kWokenByRegisterRead && !scm.was_enabled) {
    read_register32(scm.parent->base + kWakeRegisterOffset);
    scm.was_enabled = true;
  }
}
}  // namespace sequencer

KSQ_status _ksq_scm_control(Sequencer* scm, u32 selector, u64 argument, void* result) {
  constexpr u32 kFirstConstant = 23, kSecondConstant = 24;
  const auto give = [result](u32 value) {
    *static_cast<u32*>(result) = value;
    return KSQ_ST_OK;
  };
  switch (selector) {
    case KSQ_DEV_INIT: return sequencer::start(*scm);
    case KSQ_DEV_STOP: return KSQ_ST_OK;
    case KSQ_DEV_RESET: return sequencer::reset(*scm, !argument);
    case KSQ_DEV_IDLE: return sequencer::stop(*scm);
    case KSQ_DEV_WAKE: return sequencer::resume(*scm);
    case KSQ_SCM_CONFIGURE:
      return sequencer::configure(*scm, *reinterpret_cast<const scm_channel_config*>(argument));
    case KSQ_SCM_ENABLE: sequencer::set_sequencer_enabled(*scm, argument); return KSQ_ST_OK;
    case KSQ_SCM_RELEASE_ABORT: sequencer::set_abort(*scm, !argument); return KSQ_ST_OK;
    case kFirstConstant: return give(48);
    case kSecondConstant: return give(116);
    default: return _ksq_dev_common_control(kSequencerMethods, selector, argument, result);
  }
}
