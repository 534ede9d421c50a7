#include "display/blocks/underrun_trigger.h"

#include "display/library/log.h"
#include "display/memory/memory.h"
#include "kernel/devices/registers.h"

namespace GXV {

void trigger_trace_on_underruns(u32 mask) {
  constexpr u64 kAddress = 0x2'1871'8000, kSize = 4096;
  constexpr u32 kEnable = 0, kSource = 0x20, kLock = 0xFB0;  // kSource: six registers, one for each source
  constexpr u32 kKey = 0xC5AC'CE55, kSources = 6;
  const auto memory =
      MemoryDescriptor::map_physical(kAddress, kSize, MemoryDescriptor::kMapWithoutHostCall | kReadWrite);
  log_error("Enable DU Display underrun Trigger: enable: %x mask: %x\n", 1, mask);
  const u64 base = reinterpret_cast<u64>(memory->map(KSQMemoryMap::kDevice).data());
  write_register32(base + kLock, kKey);
  write_register32(base + kEnable, 1);
  for (u32 i = 0; i < kSources; ++i) write_register32(base + kSource + 4 * i, mask >> i & 1);
}

}  // namespace GXV
