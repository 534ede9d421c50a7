// Hardware samplers. The firmware has no register definitions for them: the host provides the offsets of all registers.
#include <iterator>

#include "gpu/counters/firmware_sampler.h"
#include "gpu/counters/host_register.h"
#include "gpu/counters/registers.h"
#include "gpu/counters/sources.h"
#include "gpu/memory/host_memory.h"
#include "gpu/reports/event_ring.h"
#include "gpu/threads/events.h"
#include "gpu/work/channel.h"

namespace {
using CounterSource = GpuCounterSource;
constexpr u64 kRegisterStride = 8;  // between registers of one group, in bytes

void write_select_register(const CounterSource& source, u64 value) {
  if (source.select_register) HostDefinedRegister{source.select_register}.write(value);
}
// Selects the buffer whose registers are accessible. The registers of all buffers of a source have the same offsets, so
// only one buffer is accessible at a time.
void select_buffer(const CounterSource& source, u32 buffer) {
  write_select_register(source, u64{buffer - source.first_buffer} << (source.select_shift & 63));
}

void set_sample_period(const CounterSource& source) {
  if (!source.counter_count || !(source.extra_period || source.flags & CounterSource::kSampledPeriodically))
    return;
  const u64 period = source.period;
  SamplePeriod all;
  all.period = source.flags & CounterSource::kPeriodInCycles ? period : ticks_to_sampler_cycles(period);
  all.is_on = 1;
  all.long_counters = source.flags & CounterSource::kSampledAtWorkBoundaries ? kAllLongCountersMask : 0;
  write(kpqGpu, all);
}

void write_counter_selectors(const CounterSource& source) {
  write_select_register(source, source.select_value);
  const u32 count = source.counter_count;
  for (u32 i = 0; i < count && i < std::size(source.counters); ++i)
    HostDefinedRegister{source.counter_register + i * sizeof(u32)}.write32(source.counters[i]);
  set_sample_period(source);
}

void clear_control_registers(const CounterSource& source) {
  for (u32 i = 0; i < 8; ++i) HostDefinedRegister{source.control_registers + i * kRegisterStride}.write32(0);
}

// Disables a buffer of a source. If it is the source's first buffer, also stops the hardware sampler, which fills all
// buffers of the source. Source 0 is ignored, since it is the firmware's own sampler.
void disable(u32 number, u32 buffer) {
  CounterSource* const source = counter_source(number);
  GpuCounterBuffer* const record = counter_buffer(buffer);
  if (!number || !source || !record) return;
  const HostDefinedRegister enable{source->enable_register};
  if (buffer == source->first_buffer) {
    write_select_register(*source, source->select_value);
    if (enable.read32()) {
      HostDefinedRegister{source->disable_register}.write(0);
      clear_control_registers(*source);
      const HostDefinedRegister busy{source->busy_register}, second{source->second_busy_register};
      const u64 mask = source->busy_mask, second_mask = source->second_busy_mask;
      poll([=] { return !(busy.read() & mask) && !(second.read() & second_mask); });
      enable.write32(0);
    }
  }
  select_buffer(*source, buffer);
  record->write = HostDefinedRegister{source->write_register}.read();
  record->read = HostDefinedRegister{source->read_register}.read();
}

void add_control_bits(const CounterSource& source) {
  const HostDefinedRegister control{source.control_registers};
  control.write(control.read() | source.control_bits);
}

void trigger_sampler(const CounterSource& source, u32 kind, u32 instance, u64 value) {
  if (kind >= std::size(source.trigger_registers)) return;
  const u64 place = source.one_trigger ? 0 : instance * kRegisterStride;
  HostDefinedRegister{source.trigger_registers[kind] + place}.write(value);
}
}  // namespace

void kpqHALPerfCtrSourceSamplerSetup(u32 number, u32 index) {
  const CounterSource* const source = counter_source(number);
  const GpuCounterBuffer* const buffer = counter_buffer(index);
  if (!number || !source || !buffer) return;
  constexpr u32 kSlot = 16;
  const u64 mask = source->address_mask, base = buffer->base;
  const auto set = [=](u32 offset, u64 address) { HostDefinedRegister{offset}.write(address & mask); };
  select_buffer(*source, index);
  const u32 context = buffer->translation_context;
  HostDefinedRegister{source->identity_register}.write32(buffer->counter_set | context << 8);
  set(source->base_register, base);
  set(source->end_register, base + buffer->size - kSlot);
  set(source->position_register, buffer->write);
  set(source->write_register, buffer->write);
  set(source->read_register, buffer->read);
  for (u32 i = 0; i < 2; ++i)
    HostDefinedRegister{source->limit_registers[i]}.write((buffer->limits[1 - i] & mask) |
                                                          source->limit_bits);
  HostDefinedRegister{source->bit_register}.write32(1u << (source->bit & 31));
  if (index == source->first_buffer) write_counter_selectors(*source);
}

void kpqHALPerfCtrSourceSamplerRDESetupTrigger(const CounterSource& source) {
  if (!source.counter_count) return;
  clear_control_registers(source);
  const HostDefinedRegister busy{source.busy_register};
  const u64 mask = source.busy_mask;
  poll([=] { return !(busy.read() & mask); });
  set_up_triggers(source.counter_count, source.flags);
}

void kpqHALPerfCtrSourceSamplerEnableHW(u32 number, u32 buffer) {
  const CounterSource* const source = counter_source(number);
  if (!source) return;
  if (!number) {
    if (!(source->flags & CounterSource::kSampledPeriodically)) return;
    report(GpuEvent::kCounterSamplerRunning, 0, buffer);
    kpqSamplerRunning = true;
    kpqPostEvent(kpqSampler, kTakeSample);
    return;
  }
  write_select_register(*source, source->select_value);
  if (const HostDefinedRegister enable{source->enable_register}; !enable.read32()) {
    kpqHALPerfCtrSourceSamplerRDESetupTrigger(*source);
    enable.write32(1);
  }
  if (source->flags & CounterSource::kWaitsForSampler) add_control_bits(*source);
}

void kpqHALPerfCtrSourceSamplerKickStart(u32 number, u32 buffer, u32 kind, u32 instance, u32 high, u32 low,
                                         const void* work) {
  constexpr u32 kStart = 1;
  const CounterSource* const source = counter_source(number);
  if (!source) return;
  if (!number) {
    if (source->flags & CounterSource::kSampledAtWorkBoundaries)
      kpqPerfCtrSample(buffer, kStart, kind, instance, high, low, work);
    return;
  }
  write_select_register(*source, source->select_value);
  if (source->flags & CounterSource::kWaitsForSampler) {
    constexpr u64 kTimeout = 5;
    const HostDefinedRegister busy{source->busy_register};
    poll([=, mask = +source->kick_busy_mask] { return !(busy.read() & mask); }, kTimeout);
  }
  trigger_sampler(*source, kind, instance, u64{high} << 32 | low);
}

void trigger_sampler_at_work_end(const CounterSource& source, u32 kind, u32 instance, u64 value) {
  trigger_sampler(source, kind, instance, value);
  add_control_bits(source);
}

void kpqHALPerfCtrSourceSamplerPowerOff(u32 source, u32 buffer) { disable(source, buffer); }
void kpqHALPerfCtrSourceSamplerRecovery(u32 source, u32 buffer) { disable(source, buffer); }

void kpqHALPerfCtrSourceSamplerStop(u32 source, u32 buffer) {
  if (!source) stop_sampler();
  const LockGuard lock(kpqWorkStateLock);
  kpqHALPerfCtrSourceSamplerRecovery(source, buffer);
}
