#include "gpu/counters/counters.h"

#include "gpu/counters/collection.h"
#include "gpu/counters/register_list.h"
#include "gpu/counters/register_sampler.h"
#include "gpu/counters/session.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/work/channel.h"

void restore_counters(bool was_off) {
  if (!kpqSharedTable->counters_enabled && !kpqStateArea->sampling) return;
  const LockGuard lock(kpqWorkStateLock);
  if (kpqSharedTable->counters_enabled && was_off) {
    kpqHALPowerOnRegisterSetup();
    if (!(kpqSharedTable->counter_flags & kSampleByFirmware)) kpqPerfCollectStart();
  }
  if (!kpqStateArea->sampling) return;
  report(GpuEvent::kCountersRestarted);
  kpqPerfCtrSessionStart();
}

void suspend_counters() {
  const LockGuard lock(kpqWorkStateLock);
  kpqPerfCollectStop();
  kpqPerfCtrSessionPowerOff();
}

void postpone_collection() {
  if (kpqSharedTable->counter_flags & kSampleByFirmware) return;
  kpqSharedTable->collection_pending = 1;
  kpqSharedTable->counters_enabled = 0;
}

void stop_counters_for_recovery() {
  const LockGuard lock(kpqWorkStateLock);
  report(GpuEvent::kCountersStoppedForRecovery, kpqStateArea->sampling);
  for_each_counter_buffer(kpqHALPerfCtrSourceSamplerRecovery);
  end_session();
}
