#include "gpu/buffers/parameter_buffer.h"
#include "gpu/hardware/gpu.h"
#include "gpu/performance/performance_state.h"
#include "gpu/recovery/recovery.h"
#include "gpu/reports/event_ring.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"
#include "gpu/threads/recovery_state.h"
#include "gpu/work/data_master.h"

namespace {
void mark_running_work_lost(DataMaster& master) {
  for (u32 i = 0; i < kGpuInstanceCounts[master.number]; ++i) {
    // Pretends that the awaited interrupt has occurred. This includes work that was lost in the previous recovery, if
    // this one began before that work's stream could continue.
    if (master.waiting >> i & 1) kpqIrqPending |= master.instances[i].awaited << i;
    if (!master.is_running(i)) continue;
    report(GpuEvent::kInstanceReset, master.number, i);
    master.mark_work_lost(i);
  }
}

void mark_stopped_work_lost(DataMaster& master) {
  const ChannelMask channels = kpqChannelSets.to_resume & kpqChannelSets.data_master[master.number];
  for (const u32 number : channels) {
    Channel& channel = kpqChannels[number];
    for (u32 i = channel.retired; i != channel.dispatched; i = next_entry(i))
      if (channel.entries[i].state == Entry::kStopped) master.mark_stopped_work_lost(channel.entries[i]);
  }
}
}  // namespace

void kpqInterruptPostRecovery() {
  if (kpqPerformanceState) write(kpqGpu, InterruptClear{kpqIrqPending});
  kpqIrqPending = 0;
  for (DataMaster* const master : kpqDataMasters) {
    mark_running_work_lost(*master);
    mark_stopped_work_lost(*master);
  }
  mark_buffers_lost();
  kpqHoldFlag = 0;  // allows new work only now, since work that began earlier would count as lost
  kpqRunWork();
}
