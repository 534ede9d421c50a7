// Completes retired entries: releases their places in the host's rings and, after a channel's last entry, the channel.
#include "gpu/dispatch/dispatch.h"
#include "gpu/memory/host_memory.h"
#include "gpu/reports/event_ring.h"
#include "gpu/requests/control.h"
#include "gpu/scheduling/arbitration.h"
#include "gpu/threads/events.h"
#include "gpu/work/data_master.h"
#include "gpu/work/idle.h"
#include "gpu/work/in_flight.h"
#include "gpu/work/targets.h"
#include "kernel/memory/order.h"

namespace {
// Called after `channel` has completed work. Channels are demoted in favour of more urgent work: their own work begins
// last. If all work that is still in flight is less urgent than `channel`, the most urgent level of that work is no
// longer demoted.
void end_demotion(const Channel& channel) {
  const u64 left = levels_with_work_in_flight(channel.data_master);
  if (!is_all_work_outranked(left, channel.context->outranked)) return;
  const u32 level = most_urgent_priority_level(left);
  report(GpuEvent::kChannelDemotionEnded, channel.data_master, left, channel.level, level);
  set_demoted_channels(demoted_channels() - kpqChannelSets.level[level]);
}

void complete(Channel& channel, DataMaster& master) {
  DataMaster::Completion completion;
  for (; channel.completed != channel.retired; channel.completed = next_entry(channel.completed)) {
    Entry& entry = channel.entries[channel.completed];
    if (!master.complete(channel, entry)) break;
    if (!entry.is_stamp_command()) {
      record_completion_in_work_target(channel, entry);
      completion.tag = entry.completion().tag;
    }
    completion.last_command = entry.command_index;
    ++completion.count;
  }
  if (!completion.count) return;
  change_in_flight_count(channel, -static_cast<s32>(completion.count));
  begin_idle_time_if_no_work(channel.data_master);
  master.on_entries_completed(completion, channel);
  end_demotion(channel);
  on_channel_work_completed(channel);
  GpuChannelContext& context = *channel.context;
  if (!context.accepted && !context.submitted) context.busy = 0;
  // A channel that is not idle may hold barriers for work that has not arrived yet. If another context takes over the
  // channel, the firmware must read these barriers again later, so the host must not reuse their entries yet.
  channel.ring.control->read =
      channel.is_idle() ? context.scanned : (completion.last_command + 1) % channel.ring.size;
  memory_barrier();
  if (GpuWorkTargetList* const targets = host_record(channel.context->targets))
    kpqTargetListRelease(targets, completion.tag);
}
}  // namespace

bool kpqChannelComplete(u32 level, u32 data_master) {
  bool has_accepted = false;
  const ChannelMask waiting = kpqChannelSets.to_complete & kpqChannelSets.of(level, data_master);
  if (waiting.is_empty()) return false;
  for (const u32 number : waiting) {
    Channel& channel = kpqChannels[number];
    complete(channel, *kpqDataMasters[data_master]);
    if (channel.completed == channel.retired) kpqChannelSets.to_complete.remove(number);
    // The context's ring may contain more entries, for which the channel had no space until now.
    if (channel.context->scanned != channel.context->write)
      has_accepted |= kpqCommandRingSubmit(channel.context, number, data_master);
    if (channel.is_idle()) kpqSchedulerUnbind(channel);
  }
  kpqDataMasters[data_master]->end_completion_pass();
  return has_accepted;
}

// Handles the host's acknowledgement of a message about a context's work. When no acknowledgement is missing, the
// background thread completes further work.
void handle_acknowledgement(const GpuDeviceControlCommand& command) {
  const auto& answer = command.as<GpuAcknowledgement>();
  GpuChannelContext* const context = host_record(answer.context);
  if (!context || !context->unacknowledged) return;
  --context->unacknowledged;
  report(GpuEvent::kAcknowledgementReceived, 0, answer.context.address, context->unacknowledged, answer.tag);
  if (context->unacknowledged) return;
  const u32 data_master = answer.data_master < kDataMasterCount ? answer.data_master : u32{kVertex};
  kpqPostEvent(kpqBackground, 1 << data_master);
}
