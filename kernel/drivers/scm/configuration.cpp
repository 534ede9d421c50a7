// Configures and releases the channels of a register-transfer sequencer.
#include <algorithm>

#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/drivers/scm/driver.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/vm.h"

namespace sequencer {
namespace {
constexpr u32 kTriggerLineCount = 16;  // number of trigger lines of each type

std::span<const scm_trigger> triggers(const scm_channel_config& config) {
  return std::span(config.trigger).first(std::max(config.triggers, 1u));
}

bool is_valid(const Sequencer& scm, const scm_channel_config& config) {
  return config.triggers <= scm_channel_config::kMaxTriggers && config.parameter <= Field32<0, 15>::mask &&
         std::ranges::all_of(triggers(config), [&](const scm_trigger& trigger) {
           return trigger.line <= scm.channels && trigger.line < kTriggerLineCount;
         });
}

KSQ_status acquire_channel(Sequencer& scm, scm_channel& state) {
  const LockGuard guard(scm.lock);
  if (state.in_use) return KSQ_ST_OK;
  if (scm.stopped) return KSQ_ST_NOT_READY;
  if (scm.on_demand_power && !scm.users)
    if (const KSQ_status status = power_up(scm)) return status;
  state.in_use = true;
  ++scm.users;
  return KSQ_ST_OK;
}

void set_triggers(const Sequencer& scm, u32 channel, const scm_channel_config& config) {
  const Registers registers(scm);
  TriggerLines lines;
  for (const scm_trigger& trigger : triggers(config)) {
    const u32 line = 1u << trigger.line;
    lines.word |= line;
    write(registers, TriggerType{trigger.line_type ? line : line << kTriggerLineCount});
  }
  write(registers, lines, at(channel));
  const auto ticks = [&](u32 time) { return static_cast<u32>(u64{scm.tick_rate} * time / 1'000'000); };
  TriggerTimes times;
  times.first = ticks(config.trigger[0].first_time);
  times.second = ticks(config.trigger[0].second_time);
  write(registers, times, at(channel));
}

// Sets how the channel uses its link and which external lines start its runs. In mode `kSerial`, the hardware reads the
// serial settings from the channel's record in memory. The links of the other modes have no settings.
KSQ_status configure_link(const Sequencer& scm, u32 channel, scm_channel& state,
                          const scm_channel_config& config) {
  if (scm.mode != Sequencer::kSerial) {
    constexpr u32 kShortestTimes = 0x1'0001;
    state.word_width = 8;
    write(scm, TriggerLines(), at(channel));
    write(scm, TriggerTimes{kShortestTimes}, at(channel));
    return KSQ_ST_OK;
  }
  if (const KSQ_status status =
          _ksq_dev_control(scm.parent, KSQ_SCM_ENCODE, reinterpret_cast<u64>(&config.serial), &state.serial))
    return status;
  KSQ_cache_clean(&state.serial, sizeof state.serial);
  u64 address;
  if (const KSQ_status status = KSQ_vm_virt_to_phys(&state.serial, &address)) return status;
  write_address<SerialSettings>(scm, channel, address);
  state.word_width = config.serial.word_width;
  set_triggers(scm, channel, config);
  return KSQ_ST_OK;
}

KSQ_status set_mode(const Sequencer& scm, u32 channel, scm_channel& state, const scm_channel_config& config) {
  const Registers registers(scm);
  state.has_timestamps = config.timestamps;
  Mode mode;
  if (config.second_parameter) {
    write(registers, SecondChannelParameter{config.second_parameter}, at(channel));
    mode.has_second_parameter = 1;
  }
  mode.timestamps = state.has_timestamps;
  if (config.link_enable) {
    mode.linked = 1;
    mode.link_option = config.link_option != 0;
    mode.link_channel = config.link_channel;
  }
  mode.set = 1;
  write(registers, mode, at(channel));

  if (config.parameter) write(registers, ChannelParameter{config.parameter}, at(channel));
  if (!config.link_enable || config.link_channel != channel) return KSQ_ST_OK;
  if (config.link_count > Field32<16, 27>::mask) return KSQ_ST_INVALID;
  modify<ChannelParameter>(
      registers, [&](ChannelParameter& parameter) { parameter.link_count = config.link_count; }, at(channel));
  return KSQ_ST_OK;
}
}  // namespace

KSQ_status configure(Sequencer& scm, const scm_channel_config& config) {
  const u32 channel = config.channel;
  if (channel >= scm.channels) return KSQ_ST_INVALID;
  scm_channel*& record = scm.table[channel];
  if (!record) record = static_cast<scm_channel*>(calloc(1, sizeof *record));
  if (!record) return KSQ_ST_NO_MEMORY;
  scm_channel& state = *record;
  if (!is_valid(scm, config)) return KSQ_ST_INVALID;
  if (const KSQ_status status = acquire_channel(scm, state)) return status;

  {
    const UnmeasuredInterruptGuard off;
    for (auto& event : state.events) event = {};
  }
  Control control;
  control.idle = 1;
  write(scm, control, at(channel));
  if (const KSQ_status status = configure_link(scm, channel, state, config)) return status;
  if (const KSQ_status status = set_mode(scm, channel, state, config)) return status;
  state.halted = false;
  return KSQ_ST_OK;
}

}  // namespace sequencer

KSQ_status _ksq_scm_configure_channel(Sequencer* scm, u32 channel, const scm_channel_config* config) {
  scm_channel_config copy = *config;
  copy.channel = channel;
  return _ksq_dev_control(scm, KSQ_SCM_CONFIGURE, reinterpret_cast<u64>(&copy));
}

KSQ_status _ksq_scm_release_channel(Sequencer* scm, u32 channel) {
  const LockGuard guard(scm->lock);
  scm_channel& state = *scm->table[channel];
  if (!state.in_use) return KSQ_ST_OK;
  state.in_use = false;
  if (--scm->users == 0 && scm->on_demand_power) sequencer::power_down(*scm);
  return KSQ_ST_OK;
}
