#include "gpu/counters/registers.h"
#include "gpu/protocol/counters.h"

void set_up_triggers(u32 counters, u32 groups) {
  constexpr u32 kCounts[] = {0x1FA10, 0x1FA18};
  // Each register contains the number of counters minus 1 four times, in every second byte.
  constexpr u64 kEveryCount = 0x0100'0100'0100'0100;
  constexpr struct {
    u32 offset, value;
  } kOfWork[] = {{0x10A88, 40},    {0x10A90, 20},     {0x10A98, 0xA80},
                 {0x10AA0, 0x540}, {0x10AA8, 0x2000}, {0x10AB0, 0x1000}};
  for (const u32 offset : kCounts) {
    const u64 address = kpqGpu.base + offset;
    const u64 others = read_register64(address) & ~(kEveryCount * 0xFF);
    const u8 count = static_cast<u8>(counters - 1);
    write_register64(address, others | kEveryCount * count);
  }
  if (groups & GpuCounterSource::kWithWork)
    for (const auto& [offset, value] : kOfWork) write_register64(kpqGpu.base + offset, value);
  if (groups & GpuCounterSource::kRegularly) write_register64(kpqGpu.base + 0x10AB8, 2);
}

void clear_triggers() {
  constexpr u32 kFirst = 0x10A80, kEnd = 0x10AC0;
  constexpr u64 kBusy = 0xFF'00FF'0001'FFFF;
  using Busy = WordRegister<0x10AC0, u64>;
  for (u32 offset = kFirst; offset < kEnd; offset += sizeof(u64)) write_register64(kpqGpu.base + offset, 0);
  poll([] { return !(read<Busy>(kpqGpu).word & kBusy); });
}
