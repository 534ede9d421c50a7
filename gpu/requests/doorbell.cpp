#include "gpu/requests/doorbell.h"

#include "gpu/memory/init_data.h"
#include "gpu/threads/events.h"
#include "kernel/core/interrupts.h"
#include "kernel/crash.h"

volatile u8 kpqKicks[kGpuPriorityLevelCount];

namespace {
// Doorbells that arrived during a recovery, combined into these values until they are delivered.
struct {
  bool are_held;
  u32 events;
  u64 recovery;  // the last request for a recovery
} bells;

void notify_background_thread(u32 events) {
  if (bells.are_held)
    bells.events |= events;
  else
    kpqPostEvent(kpqBackground, events);
}

void request_recovery(GpuDoorbell bell) {
  if (bell.token != kpqMapRequestBlock->token) return;  // the request belongs to an earlier recovery
  kpqMapRequestBlock->host_is_done = 0;  // the host may have answered an earlier recovery twice
  kpqShared.recovery->host_requested = 1;
  kpqPostEvent(kpqRecovery, kRecoveryRequested);
}
}  // namespace

bool kpqHostMessageHandler(void*, u64 message) {
  const GpuDoorbell bell{message};
  switch (bell.type) {
    case GpuDoorbell::kWork:
      if (const u32 level = bell.level; level < kGpuPriorityLevelCount) kpqKicks[level] = kpqKicks[level] + 1;
      if (bell.data_master < kDataMasterCount) notify_background_thread(1 << bell.data_master);
      return true;
    case GpuDoorbell::kMapMemory: notify_background_thread(kWakeBackgroundThread); return true;
    case GpuDoorbell::kRecover:
      if (bells.are_held)
        bells.recovery = message;
      else
        request_recovery(bell);
      return true;
    default: KSQ_abort("Unknown msg type!");
  }
}

void defer_doorbells() {
  const InterruptGuard guard;
  bells = {.are_held = true};
}

bool are_doorbells_deferred() { return bells.are_held; }

void deliver_deferred_doorbells() {
  const InterruptGuard guard;
  bells.are_held = false;
  if (bells.events) kpqPostEvent(kpqBackground, bells.events);
  if (bells.recovery) request_recovery(GpuDoorbell{bells.recovery});
}
