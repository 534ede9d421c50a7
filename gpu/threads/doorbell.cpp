#include "gpu/threads/doorbell.h"

#include "gpu/startup/init_data.h"
#include "gpu/threads/events.h"
#include "kernel/host/crashlog.h"

volatile u8 kpqKicks[kGpuLevels];

bool kpqHostMessageHandler(void*, u64 message) {
  const GpuDoorbell doorbell{message};
  switch (doorbell.type) {
    case GpuDoorbell::kWork:
      if (const u32 level = doorbell.level; level < kGpuLevels) kpqKicks[level] = kpqKicks[level] + 1;
      if (doorbell.data_master < kDataMasters) kpqPostEvent(kpqBackground, 1 << doorbell.data_master);
      return true;
    case GpuDoorbell::kMemory: kpqPostEvent(kpqBackground, kWakeBackground); return true;
    case GpuDoorbell::kRecover:
      if (doorbell.token != kpqMapRequestBlock->token) return true;  // for a recovery that has been
      kpqShared.recovery->host_asked = 1;
      kpqPostEvent(kpqRecovery, kRecoveryWanted);
      return true;
    default: KSQ_abort("Unknown msg type!");
  }
}
