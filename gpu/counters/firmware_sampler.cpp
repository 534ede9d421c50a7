#include "gpu/counters/firmware_sampler.h"

#include <algorithm>
#include <array>

#include "gpu/counters/readings.h"
#include "gpu/counters/register_sampler.h"
#include "gpu/counters/registers.h"
#include "gpu/counters/sample_ring.h"
#include "gpu/counters/session.h"
#include "gpu/counters/units.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/host_ring.h"
#include "gpu/scheduling/arbitration.h"
#include "gpu/work/channel.h"
#include "kernel/memory/order.h"

namespace {
constexpr u64 kNotCounted = 0xDEAD'BEEF;
constexpr u32 kMaxValuesPerSample = 255;  // in one sample

struct {
  u64 time, cycles;
  u64 uses[kDataMasterCount];
} last_sample;

class CounterReader {
 public:
  explicit CounterReader(const GpuPixelWork* work) : work_(work) {}

  u64 read(const GpuRegisterEntry& entry) {
    constexpr u32 kAll = 0x300, kTries = 10;
    switch (GpuRegisterDescriptor{entry.descriptor}.kind) {
      case GpuRegisterDescriptor::kFirmwareCounter: return read_firmware_counter(entry.value);
      case GpuRegisterDescriptor::kCounter: return counter(counter_descriptor(entry), kAll);
      default:
        if (!has_snapshot_) {
          has_snapshot_ = true;
          is_counting_ = take_snapshot(kTries);
        }
        return is_counting_ ? read_listed_register(entry, kAll) : kNotCounted;
    }
  }

 private:
  u64 read_firmware_counter(u32 number) {
    if (number <= kPartialRenderCount) return pixel_work_counter(work_, number);
    if (number > kComputeMasterUsage) return 0;
    if (!has_use_) {
      has_use_ = true;
      kpqArbiterSample(1);
    }
    const u32 d = number - kVertexMasterUsage;
    const u64 before = last_sample.uses[d];
    last_sample.uses[d] = total_usage(d);
    return last_sample.uses[d] - before;
  }
  static u64 counter(GpuCounterDescriptor counter, u32 all) {
    if (counter.access_mode == GpuCounterDescriptor::kIndirect) return read_indirect_counter(counter);
    if (counter.access_mode == GpuCounterDescriptor::kAllUnitsSelected)
      HostDefinedRegister{counter.selector}.write32(all);
    return HostDefinedRegister{counter.counter}.read();
  }

  const GpuPixelWork* const work_;
  // For this sample: whether kpqArbiterSample() has already measured how much each data master uses the GPU, and
  // whether a snapshot of the GPU's counters was already requested.
  bool has_use_ = false, has_snapshot_ = false;
  bool is_counting_ = false;  // whether the snapshot has succeeded
};

bool is_due(const GpuCounterSource& source, u64 time, u64 cycles) {
  const bool by_time = source.flags & GpuCounterSource::kPeriodInTicks;
  return (by_time ? time - last_sample.time : cycles - last_sample.cycles) >= source.period;
}

// Updates the buffer's write position, and its copy in a separate word that the host reads.
void publish(GpuCounterBuffer& buffer, u64 write_offset) {
  memory_barrier();
  buffer.write = write_offset;
  if (u64* const word = host_record(GpuPointer<u64>{buffer.limits[1]})) *word = write_offset;
}
}  // namespace

void reset_last_sample() {
  last_sample = {.time = 0,
                 .cycles = read_gpu_cycles(),
                 .uses = {total_usage(kVertex), total_usage(kPixel), total_usage(kCompute)}};
}

void kpqPerfCtrSample(u32 index, u32 reason, u32 kind, u32 instance, u32 argument, u32 tag,
                      const void* work) {
  const LockGuard lock(kpqWorkStateLock);
  const GpuCounterSource* const source = counter_source(0);
  GpuCounterBuffer* const buffer = counter_buffer(index);
  if (!source || !buffer) return;
  const SampleRing ring({buffer->base}, buffer->size);
  const u64 time = now(), cycles = read_gpu_cycles();
  if (!ring || !ring.words() || (kind == kPeriodicSampleMode && !is_due(*source, time, cycles))) return;

  const u32 count = std::min<u32>(source->counter_count, kMaxValuesPerSample);
  const std::span<const u64> units =
      source->with_units & 1 ? read_gpu_unit_counters() : std::span<const u64>();
  const u32 passed = static_cast<u32>(cycles - last_sample.cycles);
  const SampleHeader head{reason, count, kind, tag, time, passed, argument, instance & 0x3F};
  const u64* const staging = host_record(GpuPointer<u64>{kpqStateArea->staging});

  u64 write_offset = ring.write(buffer->write / sizeof(u64), head.words(staging ? *staging : 0));
  CounterReader reader(reason == kWorkEnd && kind == kPixel ? as_pixel_work(work) : nullptr);
  for (u32 i = 0; i < count; ++i) {
    const u64 value = reader.read(kpqStateArea->counters[i]);
    write_offset = ring.write(write_offset, {&value, 1});
  }
  publish(*buffer, ring.write(write_offset, units) * sizeof(u64));
  if (reason)
    report(GpuEvent::kCounterSampleWritten, argument, tag, kind | reason << 16 | instance << 8,
           buffer->write);
  last_sample.time = time;
  last_sample.cycles = cycles;
}
