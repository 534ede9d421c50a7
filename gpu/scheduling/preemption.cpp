#include "gpu/scheduling/preemption.h"

#include "gpu/reports/event_ring.h"
#include "gpu/scheduling/time_slices.h"
#include "gpu/work/data_master.h"
#include "gpu/work/in_flight.h"

namespace {
ChannelMask channels_with_same_time_slice(const Channel& channel) {
  return channel.time_slice ? channel.time_slice->channels : ChannelMask().with(channel.number());
}

void stop_less_urgent_work() {
  for (u32 d = 0; d < kDataMasterCount; ++d) {
    const DataMaster& master = *kpqDataMasters[d];
    master.kpqRunningEntries(master.enabled, [&](u32 instance) {
      const Channel& channel = kpqChannels[master.instances[instance].entry->channel];
      if (channel.is_most_urgent()) return;
      kpqDataMasterStopAll(d, channel.context, kMostUrgentWorkWaiting);
      set_demoted_channels(demoted_channels() | channels_with_same_time_slice(channel));
    });
  }
}
}  // namespace

void kpqPreemptLower(bool allow, const Channel& urgent, u32 data_master) {
  const u64 context = reinterpret_cast<u64>(urgent.context);
  if (urgent.is_most_urgent()) {
    report(GpuEvent::kWorkOfAllPrioritiesPreempted, context, data_master);
    if (has_active_instance()) stop_less_urgent_work();
    return;
  }
  if (!allow || !is_all_work_outranked(levels_with_work_in_flight(data_master), urgent.context->outranked))
    return;
  report(GpuEvent::kLowerPriorityWorkPreempted, data_master, context);
  const Channel* lowest = nullptr;
  const DataMaster& master = *kpqDataMasters[data_master];
  master.kpqRunningEntries(master.enabled, [&](u32 instance) {
    const Channel& channel = kpqChannels[master.instances[instance].entry->channel];
    if (channel.level > (lowest ? lowest->level : urgent.level)) lowest = &channel;
  });
  if (!lowest) return;
  kpqDataMasterStopAll(data_master, lowest->context, kMoreUrgentWorkWaiting);
  set_demoted_channels(demoted_channels() |
                       (channels_with_same_time_slice(*lowest) & kpqChannelSets.data_master[data_master]));
}
