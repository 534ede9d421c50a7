#include "gpu/hardware/hal.h"

#include "gpu/memory/init_data.h"
#include "gpu/reports/log.h"
#include "kernel/memory/cache.h"

KpqHalRecord kpqHalRecord;

namespace {
struct {
  u64 free[3];
  struct {
    u64 words[2];
  } commands[64];
  u32 count;
} command_lookup;
}  // namespace

void kpqHALInit() {
  kpqLog("J44 Firmware initializing");
  kpqHalRecord = {.pipes = kpqConfiguration.pipes, .value_14 = 0x1'1000, .value_34 = 1, .value_68 = 1};
  KSQ_cache_clean(&kpqHalRecord, sizeof kpqHalRecord);
}

void kpqCommandLookupReset(u32 clear) {
  if (clear) command_lookup = {};
  for (u64& word : command_lookup.free) word = ~u64{0};
}
