#include "hub/audio/drivers/register_log.h"

#include <cstring>
#include <initializer_list>

#include "hub/framework/crash_log.h"
#include "hub/framework/time.h"
#include "kernel/memory/vm.h"

namespace {
constexpr u32 kEntryCount = 20;
constinit RegisterLogEntry entries[kEntryCount] = {};
constinit u32 next = 0;

u32 write_entries(void*, u8* output, u32 space) {
  const auto log = getLogBuffer();
  if (space < log.size_bytes()) {
    _ksq_crashlog_truncated();
    return 0;
  }
  for (u32 i = 0; i < kEntryCount; ++i, output += sizeof log[0])
    std::memcpy(output, &log[(next + i) % kEntryCount], sizeof log[0]);
  return static_cast<u32>(log.size_bytes());
}

void append_entry(RegisterLogEntry::Kind kind, u64 address, std::initializer_list<u32> values) {
  RegisterLogEntry entry{.kind = kind,
                         .count = static_cast<u16>(values.size()),
                         .address = KSQ_vm_virt_to_phys(reinterpret_cast<const void*>(address)),
                         .time = HMX_get_time(),
                         .values = {}};
  std::memcpy(entry.values, values.begin(), values.size() * sizeof(u32));
  entries[next] = entry;
  next = (next + 1) % kEntryCount;
}
}  // namespace

std::span<const RegisterLogEntry> getLogBuffer() { return entries; }

void start_register_log() { HMX_crashlog('AReg', write_entries, nullptr); }

void logDataTranfer(u64 address, u32 word) { append_entry(RegisterLogEntry::write, address, {word}); }
void logPollForValue(u64 address, u32 mask, u32 expected, u32 last) {
  const bool holds = (last & mask) == expected;
  append_entry(holds ? RegisterLogEntry::poll : RegisterLogEntry::failed_poll, address,
               {mask, expected, last});
}
