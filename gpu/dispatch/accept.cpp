// Accepts the entries of a channel in their order, as soon as their barriers are passed.
#include "gpu/dispatch/dispatch.h"
#include "gpu/hardware/translation.h"
#include "gpu/reports/usage.h"
#include "gpu/scheduling/arbitration.h"
#include "gpu/work/barriers.h"
#include "gpu/work/data_master.h"
#include "gpu/work/idle.h"
#include "gpu/work/in_flight.h"
#include "gpu/work/targets.h"

namespace {
u8 allowed_instances_mask(const Channel& channel) {
  const DataMaster& master = *kpqDataMasters[channel.data_master];
  const bool is_aside = channel.context->runs_aside == 1 && !channel.context->uses_usual_instances;
  return static_cast<u8>(is_aside ? master.aside : master.usual);
}
}  // namespace

bool kpqChannelAccept(u32 number) {
  Channel& channel = kpqChannels[number];
  const u32 before = channel.accepted;
  for (; channel.accepted != channel.made; channel.accepted = next_entry(channel.accepted)) {
    Entry& entry = channel.entries[channel.accepted];
    if (entry.waits_unaccepted && kpqBarrierCheck(entry) != kNoPendingBarrier) break;
    entry.allowed_instances_mask = allowed_instances_mask(channel);
    if (!entry.is_stamp_command()) {
      refresh_translation(entry.at<u32>(entry.layout().translation_context));
      if (!kpqDataMasters[channel.data_master]->accept(channel, entry)) break;
      add_work_target_to_list(channel, entry);
    }
    entry.state = Entry::kAccepted;
    kpqIdleAccounting(1, channel.level);
    end_idle_time(channel.data_master);
    on_channel_work_added(channel);
    change_in_flight_count(channel, 1);
  }
  if (channel.accepted == channel.made) {
    kpqChannelSets.to_accept.remove(number);
    if (channel.context->scanned == channel.context->write) channel.context->submitted = 0;
  }
  if (channel.accepted == before) return false;
  kpqChannelSets.to_dispatch.add(number);
  return true;
}
