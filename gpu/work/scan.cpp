// From a context's command ring to entries of its channel.
#include "gpu/reports/event_ring.h"
#include "gpu/work/work.h"
#include "kernel/host/crashlog.h"

namespace {
constexpr u32 data_master_of(u32 kind, const u32* command) {
  switch (kind) {
    case kVertexWork: return kVertex;
    case kPixelWork:
    case kPlainPixelWork: return kPixel;
    case kComputeWork: return kCompute;
    default: return reinterpret_cast<const GpuStampOnly*>(command)->data_master;
  }
}

struct [[gnu::packed]] StreamPlace {
  GpuPointer<u8> stream;
  u32 size;
};

// Whether there is something to run, where the host can have it.
bool find_stream(Entry& entry) {
  const auto [stream, size] = entry.at<StreamPlace>(entry.layout().stream);
  entry.stream = stream.address;
  entry.stream_size = size;
  return host_record(stream, size);
}

// Work whose stamp is not that of its channel's next entry stops the image: the host counts differently.
void kpqDagAppend(u32* command, u32 kind, u32 stamp_channel, u32 stamp, GpuChannelContext* context,
                  u32 data_master, u32 index) {
  Channel* const channel = kpqSchedulerBind(context, data_master, gpu_entry_of(stamp), stamp_channel);
  if (!channel || channel->data_master != data_master) return;
  if (gpu_entry_of(stamp) != channel->made)
    KSQ_abort(
        "DAG: Non Sequential Stamp Updates seen entryIdx 0x%x roots.dag 0x%x stampIdx 0x%x stampValue 0x%x "
        "channel %p channelRingCommandIndex 0x%x",
        gpu_entry_of(stamp), channel->made, stamp_channel, stamp, static_cast<void*>(context), index);
  Entry& entry = channel->entries[channel->made];
  entry = {.state = Entry::kMade,
           .channel = static_cast<u8>(stamp_channel),
           .kind = static_cast<u8>(kind),
           .barriers = channel->barriers,
           .command_index = index,
           .command = command,
           .attachment = channel->attachment};
  if (!entry.is_stamp_only() && !find_stream(entry)) return;
  channel->barriers = 0;
  channel->attachment = 0;
  channel->made = next_entry(channel->made);
  kpqChannelSets.to_accept.add(stamp_channel);
}

void take(GpuPointer<u32> address, GpuChannelContext* context, u32 number, u32 data_master, u32 index) {
  const u32* const start = host_record(address);
  const u32 kind = start ? *start : kCommandKinds;
  if (kind >= kCommandKinds) return;
  u8* const command = host_record(GpuPointer<u8>{address.address}, kGpuWorkLayouts[kind].size);
  if (!command) return;
  const auto bind = [&](u32 stamp) {
    return kpqSchedulerBind(context, data_master, gpu_entry_of(stamp), number);
  };
  switch (kind) {
    case kBarrier:
      if (Channel* const channel = bind(reinterpret_cast<GpuBarrier*>(command)->stamp)) ++channel->barriers;
      return;
    case kGrowBuffer:
      if (Channel* const channel = bind(reinterpret_cast<GpuGrowBuffer*>(command)->stamp))
        channel->attachment = address.address;
      return;
    case kRebuildBuffer:
      if (Channel* const channel = bind(reinterpret_cast<GpuRebuildBuffer*>(command)->stamp))
        channel->attachment = address.address;
      return;
    default: {
      u32* const work = reinterpret_cast<u32*>(command);
      const auto completion = *reinterpret_cast<GpuCompletion*>(command + kGpuWorkLayouts[kind].completion);
      if (kind == kStampOnly) report(GpuEvent::kStampQueued, kind, completion.stamp, index, number);
      if (completion.channel == number)
        kpqDagAppend(work, kind, number, completion.stamp, context, data_master_of(kind, work), index);
    }
  }
}
}  // namespace

bool kpqCommandRingSubmit(GpuChannelContext* context, u32 number, u32 data_master) {
  Channel& channel = kpqChannels[number];
  if (channel.context && channel.context != context) return false;
  const CommandRing ring = channel.context ? channel.ring : command_ring_of(*context);
  const u32 end = context->write;
  u32 index = context->scanned;
  if (index >= ring.size || end >= ring.size) return false;
  for (; index != end && !channel.is_full(); index = (index + 1) % ring.size)
    take(ring.commands[index], context, number, data_master, index);
  context->scanned = index;
  return kpqChannelAccept(number);
}
