// Restarts the GPU. Meanwhile the other threads are held, and the host does its part of the recovery.
#include <algorithm>
#include <cstring>
#include <utility>

#include "gpu/buffers/parameter_buffer.h"
#include "gpu/counters/counters.h"
#include "gpu/dispatch/dispatch.h"
#include "gpu/hardware/gpu_memory.h"
#include "gpu/hardware/hal.h"
#include "gpu/hardware/interrupts.h"
#include "gpu/hardware/translation.h"
#include "gpu/hardware/work_setup.h"
#include "gpu/memory/host_memory.h"
#include "gpu/memory/settings.h"
#include "gpu/performance/performance_state.h"
#include "gpu/power/sequence.h"
#include "gpu/recovery/fault_finder.h"
#include "gpu/recovery/recovery.h"
#include "gpu/recovery/report.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/host_ring.h"
#include "gpu/reports/log.h"
#include "gpu/reports/usage.h"
#include "gpu/requests/doorbell.h"
#include "gpu/scheduling/gpu_time.h"
#include "gpu/threads/events.h"
#include "gpu/threads/recovery_state.h"
#include "gpu/work/data_master.h"
#include "gpu/work/idle.h"
#include "gpu/work/state.h"
#include "kernel/memory/order.h"

namespace {
void count(GpuRecoveryRecord& info) {
  for (u32 d = 0; d < kDataMasterCount; ++d)
    info.counts[d] += kpqHighestQueueState(d) != GpuQueueProgress::kProgressing;
  ++info.total;
  info.time = (now() * 125 + 1) / 3;
}

void pause_all_threads() {
  Worker* const workers[] = {&kpqInterrupt, &kpqPower, &kpqBackground, &kpqSampler};
  for (Worker* const worker : workers) worker->request_pause();
  for (Worker* const worker : workers) worker->wait_for_answer();
}

// Releases the threads in this order. Waits for each one before it releases the next.
void resume_all_threads() {
  for (Worker* const worker : {&kpqSampler, &kpqBackground, &kpqPower, &kpqInterrupt}) {
    worker->request_resume();
    worker->wait_for_answer();
  }
}

// Clears GPU memory, or only its beginning if a part of it does not exist. Works in parts, since the range can exceed
// what the firmware can map at once.
void clear_gpu_memory(u64 address, u32 context, u64 size) {
  constexpr u64 kAtOnce = 4 << 20;
  while (size) {
    const u64 part = std::min(size, kAtOnce);
    const MappedGpuRange memory(address, context, part);
    if (!memory) return;
    std::memset(memory.as<u8>(), 0, part);
    address += part;
    size -= part;
  }
}

// Clears the scratch memory of vertex work, since the next vertex work must not find old contents.
void clear_vertex_memory() {
  const DataMaster& vertex = *kpqDataMasters[kVertex];
  vertex.kpqRunningEntries(vertex.enabled, [&](u32 instance) {
    const auto& work = vertex.instances[instance].entry->work<GpuVertexWork>();
    clear_gpu_memory(work.scratch_address, work.translation_context, work.scratch_size);
  });
}

void wait_for_host(bool host_requested) {
  volatile GpuMemoryMapRequests& host = *kpqMapRequestBlock;
  host.host_requested = host_requested;
  host.recovery_pending = 1;
  memory_barrier();
  host.token = host.token + 1;
  memory_barrier();
  while (!host.host_is_done) kpqServiceMapRequests();
  memory_barrier();  // the core must not read the host's changes before the answer
  host.host_is_done = 0;
}

void log_unimplemented_wait() {
  static bool has_logged;
  if (has_logged) return;
  has_logged = true;
  kpqLog("%s is NOT Implemented for %s", "KPQHALWaitForIdle", "J44");
}

void restart_gpu() {
  const LockGuard lock(kpqWorkStateLock);  // threads that are using the GPU finish their current step first
  GpuPowerRecord& record = *kpqShared.power;
  const u32 state = kpqPerformanceState;
  if (state) {
    power_off_gpu(record, 0, true, true);
    record.energy_to_add = 0;
  }
  kpqRecoveryFlag = 0;
  if (state) {
    kpqPowerHandlePowerUp(record, state, true);
    kpqSettingsReload();
    kpqCommandLookupReset(0);
    kpqGpuWorkSetup();
    kpqLoadTranslationContexts();
    restore_counters(true);
  }
  set_recovery_state(GpuRecoveryRecord::kNone);
  reset_progress_states();
  kpqPostEvent(kpqBackground, kCheckAllDataMasters);
  kpqUsageTimersResume();
}

void mark_all_work_lost() {
  for (DataMaster* const master : kpqDataMasters)
    for (u32 i = 0; i < kGpuInstanceCounts[master->number]; ++i) {
      master->instances[i].entry = nullptr;  // the host may reuse the memory of the work
      if (master->is_running(i)) master->mark_work_lost(i);
    }
}

// Discards all work after the host has given it up. The GPU stays off until new work arrives.
void discard_all_work() {
  kpqSettingsChanged = true;
  finish_usage_measurement();
  if (kpqPerformanceState) power_off_gpu(*kpqShared.power, 0, true, true);
  kpqShared.power->transition = GpuPowerRecord::kOffUntilNeeded;
  mark_all_work_lost();
  clear_data_master_states();
  unregister_all_buffers();
  stop_counting_gpu_times();
  kpqStateArea->reset_work = 1;
  kpqDataMasterOpsInit();
  for (DataMaster* const master : kpqDataMasters) master->reset();
  kpqCommandLookupReset(1);
}

void recover(GpuRecoveryRecord& info) {
  count(info);
  defer_doorbells();
  kpqDisableGpuInterrupts();
  const bool host_requested = info.host_requested;
  kpqRecoveryDropsWork = host_requested;
  info.drops_work = host_requested;
  record_fault_cause(info);
  if (kpqStateArea->settings.recovery_holds_threads || host_requested) {
    pause_all_threads();
    clear_vertex_memory();
    kpqRecovery.bits = 0;
  }
  if (kpqPerformanceState) log_unimplemented_wait();
  if (!host_requested) {
    // The host's answer may be left from an earlier recovery. Clear it before the report, since the host can answer at
    // once.
    kpqMapRequestBlock->host_is_done = 0;
    report_recovery(info);
  }
  wait_for_host(host_requested);
  if (host_requested)
    discard_all_work();
  else
    restart_gpu();
  resume_all_threads();
  info.host_requested = 0;
  deliver_deferred_doorbells();
  // The GPU may have been switched off meanwhile.
  if (!host_requested && kpqPerformanceState) kpqEnableGpuInterrupts();
  kpqPostEvent(kpqBackground, 1 << kVertex);
}
}  // namespace

void kpqRecover() {
  GpuRecoveryRecord& info = *kpqShared.recovery;
  if (kpqRecoveryState == GpuRecoveryRecord::kInProgress || is_hang(info)) recover(info);
}
