#include "gpu/counters/registers.h"
#include "gpu/protocol/counters.h"

namespace {
// Registers that select when the GPU takes samples. They are all 0 while it takes none.
constexpr u32 kFirstTriggerRegister = 0x10A80, kPeriodicTriggerRegister = 0x10AB8,
              kTriggerRegistersEnd = 0x10AC0;

// The triggers for samples at the start and end of work, and their values. The GPU defines what the values mean; the
// firmware always writes the same ones.
constexpr struct {
  u32 offset, value;
} kWorkTriggers[] = {{0x10A88, 40},    {0x10A90, 20},     {0x10A98, 0xA80},
                     {0x10AA0, 0x540}, {0x10AA8, 0x2000}, {0x10AB0, 0x1000}};
constexpr u32 kPeriodicTriggerValue = 2;  // likewise always the same

void write_trigger(u32 offset, u32 value) { write_register32(kpqGpu.base + offset, value); }
}  // namespace

void set_up_triggers(u32 counters, u32 groups) {
  constexpr u32 kSampleSizes[] = {0x1FA10, 0x1FA18};
  // Each of these registers contains the number of counters minus 1 four times, in every second byte.
  constexpr u64 kEverySize = 0x0100'0100'0100'0100;
  for (const u32 offset : kSampleSizes) {
    const u64 address = kpqGpu.base + offset;
    const u64 others = read_register64(address) & ~(kEverySize * 0xFF);
    const u8 last = static_cast<u8>(counters - 1);
    write_register64(address, others | kEverySize * last);
  }
  if (groups & GpuCounterSource::kSampledAtWorkBoundaries)
    for (const auto& [offset, value] : kWorkTriggers) write_trigger(offset, value);
  if (groups & GpuCounterSource::kSampledPeriodically)
    write_trigger(kPeriodicTriggerRegister, kPeriodicTriggerValue);
}

void clear_triggers() {
  constexpr u64 kBusy = 0xFF'00FF'0001'FFFF;  // bits that are set while the GPU takes a sample
  using SamplerStatus = WordRegister<0x10AC0, u64>;
  for (u32 offset = kFirstTriggerRegister; offset < kTriggerRegistersEnd; offset += sizeof(u32))
    write_trigger(offset, 0);
  poll([] { return !(read<SamplerStatus>(kpqGpu).word & kBusy); });
}
