#include "gpu/counters/register_sampler.h"

#include <algorithm>

#include "gpu/counters/readings.h"
#include "gpu/counters/registers.h"
#include "gpu/counters/sample_ring.h"
#include "gpu/counters/units.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/host_ring.h"
#include "gpu/scheduling/arbitration.h"
#include "gpu/work/channel.h"
#include "kernel/memory/order.h"

namespace {
constexpr u32 kMaxRegisters = std::size(GpuSharedTable{}.registers);
constexpr u32 kAllUnitsSelector = 0x101;

struct {
  u64 time, cycles;
} last_register_sample;
u64 uses_at_start[kDataMasterCount];

// The host's scratch memory: the counters' values at the last sample, in the order in which they are read, followed by
// the record that is being built. The record keeps its values from sample to sample.
struct SampleScratch {
  u64 before[0x700];
  u64 head[4], values[kMaxRegisters];
};

class SampleBuilder {
 public:
  SampleBuilder(SampleScratch& scratch, const GpuPixelWork* work) : scratch_(scratch), work_(work) {}

  void add(const GpuRegisterEntry& entry) {
    const u32 index = entry.index;
    u64 ignored = 0;
    u64& value = index < kMaxRegisters ? scratch_.values[index] : ignored;
    value = read(entry, value);
    has_values_ |= value != 0;
  }
  bool has_values() const { return has_values_; }

 private:
  u64 read(const GpuRegisterEntry& entry, u64 old);
  u64 read_firmware_counter(u32 number);
  u64 counter(GpuCounterDescriptor counter, u64 old);

  u64 increase_since_last_sample(u64 value) {  // returns the increase since the last sample
    const u64 index = std::min<u64>(increases_, std::size(scratch_.before) - 1);
    const u64 before = scratch_.before[index];
    scratch_.before[index] = value;
    ++increases_;
    return value - before;
  }

  SampleScratch& scratch_;
  const GpuPixelWork* const work_;
  u64 increases_ = 0;
  bool has_values_ = false;
  bool has_use_ = false;  // whether the data masters' use of the GPU has been updated for this sample
};

u64 SampleBuilder::read_firmware_counter(u32 number) {
  if (number <= kPartialRenderCount) return pixel_work_counter(work_, number);
  if (number > kComputeMasterUsage) {
    has_values_ = true;
    return 0;
  }
  if (!has_use_) {
    has_use_ = true;
    kpqArbiterSample(1);
  }
  const u32 d = number - kVertexMasterUsage;
  return increase_since_last_sample(total_usage(d) - uses_at_start[d]);
}

u64 SampleBuilder::counter(GpuCounterDescriptor counter, u64 old) {
  const HostDefinedRegister source{counter.counter};
  switch (counter.access_mode) {
    case GpuCounterDescriptor::kDirect: return increase_since_last_sample(source.read());
    case GpuCounterDescriptor::kAllUnitsSelected:
      HostDefinedRegister{counter.selector}.write32(kAllUnitsSelector);
      return source.read();
    case GpuCounterDescriptor::kSumOfInstances: {
      const u64 count = counter.instances ? +counter.instances : 256;
      const u64 distance = counter.distance * sizeof(u32);
      u64 sum = 0;
      for (u64 i = 0; i < count; ++i)
        sum += increase_since_last_sample(HostDefinedRegister{source.offset + i * distance}.read());
      return sum;
    }
    case GpuCounterDescriptor::kIndirect: return increase_since_last_sample(read_indirect_counter(counter));
    default: return old;
  }
}

u64 SampleBuilder::read(const GpuRegisterEntry& entry, u64 old) {
  switch (GpuRegisterDescriptor{entry.descriptor}.kind) {
    case GpuRegisterDescriptor::kFirmwareCounter: return read_firmware_counter(entry.value);
    case GpuRegisterDescriptor::kCounter: return counter(counter_descriptor(entry), old);
    default: return read_listed_register(entry, kAllUnitsSelector);
  }
}

// The ring of samples, with the positions of the firmware and the host.
class RegisterSampleRing : public SampleRing {
 public:
  RegisterSampleRing() : SampleRing({kpqSharedTable->sample_ring}, kpqSharedTable->sample_ring_size) {}

  bool has_space(u64 needed) const {
    const u64 size = words(), read = kpqStateArea->samples_read / sizeof(u64);
    if (!*this) return false;
    switch (kpqSharedTable->sample_mode) {
      case GpuSetSampleModeCommand::kOverwrite: return size >= needed;
      case GpuSetSampleModeCommand::kStopWhenFull: return size - write_offset() > needed;
      case GpuSetSampleModeCommand::kCircular: return (read + size - write_offset() - 1) % size >= needed;
      default: return false;
    }
  }
  void append(std::span<const u64> head, std::span<const u64> values) {
    const u64 next = write(write(write_offset(), head), values);
    memory_barrier();
    kpqStateArea->samples_written = static_cast<u32>(next * sizeof(u64));
  }

 private:
  u64 write_offset() const { return kpqStateArea->samples_written / sizeof(u64) % words(); }
};

// Returns whether the host's list contains registers that are read from a snapshot. The GPU must take this snapshot
// before the list is read. Only checks the last entry, since the host lists these registers last.
bool has_snapshot_registers(u32 count) {
  return count && GpuRegisterDescriptor{kpqSharedTable->registers[count - 1].descriptor}.kind >
                      GpuRegisterDescriptor::kCounter;
}

void append_unit_sample(RegisterSampleRing& ring, u32 identifier, u32 cycles, u32 argument) {
  const std::span<const u64> units = read_gpu_unit_counters();
  if (units.empty()) return;
  const SampleHeader head{kPeriodicSampleMode,
                          static_cast<u32>(units.size()),
                          kPeriodicSampleMode,
                          identifier,
                          now(),
                          cycles,
                          argument,
                          0};
  ring.append(head.words(), units);
}

// Reads the time and the GPU's cycle counter for a sample. Returns false if the counters cannot be read now.
bool read_times(u32 count, u64& time, u64& cycles) {
  constexpr u32 kTries = 32;
  time = now();
  if (!has_snapshot_registers(count)) {
    cycles = read_gpu_cycles();
    return true;
  }
  if (!take_snapshot(kTries)) return false;
  cycles = read<CounterSnapshotCount>(kpqGpu).word;
  return true;
}
}  // namespace

void begin_sampling() {
  last_register_sample = {0, read_gpu_cycles()};
  for (u32 d = 0; d < kDataMasterCount; ++d) uses_at_start[d] = total_usage(d);
}

void sample_gpu_unit_counters(u32 sequence) {
  const LockGuard lock(kpqWorkStateLock);
  RegisterSampleRing ring;
  if (!ring) return;
  const u64 cycles = read_gpu_cycles();
  append_unit_sample(ring, ~u32{0}, static_cast<u32>(cycles - last_register_sample.cycles), sequence);
  last_register_sample = {now(), cycles};
}

void kpqRegisterSampleTake(u32 source, u32 mode, u32 tag, u32 argument, u32 identifier, const void* work) {
  constexpr u32 kNothing = 0xFFFF;
  const LockGuard lock(kpqWorkStateLock);
  const GpuSharedTable& shared = *kpqSharedTable;
  const u32 flags = shared.counter_flags, count = std::min<u32>(shared.sampled_count, kMaxRegisters);
  const bool is_periodic = mode == kPeriodicSampleMode, is_on = flags & kSampleByFirmware;
  const auto report_sample = [&](u32 values) {
    report(GpuEvent::kRegistersSampled, argument, identifier, mode | source << 8 | values << 16,
           kpqStateArea->samples_written & ~7u);
  };
  if (!is_on && source != kWorkEnd) {
    report_sample(kNothing);
    return;
  }

  RegisterSampleRing ring;
  SampleScratch* const scratch = host_record(GpuPointer<SampleScratch>{shared.sample_scratch});
  const bool has_units = is_periodic && is_on && flags & kSampleGpuUnitCounters;
  const u32 for_units = has_units ? SampleHeader::kWordCount + max_gpu_unit_counter_words() : 0;
  if (!scratch || !ring.has_space(SampleHeader::kWordCount + count + for_units)) {
    if (!is_periodic) report_sample(kNothing);
    return;
  }
  if (is_periodic && now() - last_register_sample.time < shared.sample_period) return;
  if (has_units) append_unit_sample(ring, identifier, 0, argument);

  u64 time, cycles;
  if (!read_times(count, time, cycles)) return;
  SampleBuilder sample(*scratch, source == kWorkEnd && mode == kPixel ? as_pixel_work(work) : nullptr);
  for (u32 i = 0; i < count; ++i) sample.add(shared.registers[i]);
  if (!is_periodic || sample.has_values()) {
    const u32 passed = static_cast<u32>(cycles - last_register_sample.cycles);
    const SampleHeader head{source, count, mode, identifier, time, passed, argument, tag & 0x3F};
    std::ranges::copy(head.words(scratch->head[0]), scratch->head);
    ring.append(scratch->head, {scratch->values, count});
    if (!is_periodic) report_sample(count);
  }
  last_register_sample = {time, cycles};
}
