// Reads the commands in a context's command ring and adds their work to the context's channel.
#include "gpu/dispatch/dispatch.h"
#include "gpu/memory/host_memory.h"
#include "gpu/reports/event_ring.h"
#include "kernel/crash.h"

namespace {
constexpr u32 data_master_of(u32 kind, const u32* command) {
  switch (kind) {
    case kVertexWork: return kVertex;
    case kPixelWork:
    case kStandalonePixelWork: return kPixel;
    case kComputeWork: return kCompute;
    default: return reinterpret_cast<const GpuStampCommand*>(command)->data_master;
  }
}

struct [[gnu::packed]] StreamLocation {
  GpuPointer<u8> stream;
  u32 size;
};

// Finds the entry's command stream. Returns false if there is none, or if it is not in the host's memory.
bool find_stream(Entry& entry) {
  const auto [stream, size] = entry.at<StreamLocation>(entry.layout().stream);
  entry.stream = stream.address;
  entry.stream_size = size;
  return host_record(stream, size);
}

// A command ring whose commands are being added to a channel.
struct ScannedRing {
  GpuChannelContext* context;
  u32 number, data_master;  // `number` and `data_master` are those of the channel
  CommandRing ring;

  Channel* channel_for(u32 stamp) const {
    return kpqSchedulerBind(context, data_master, gpu_channel_entry(stamp), number, ring);
  }
};

// Stops the image if the work's stamp is not that of the channel's next entry: host and firmware would disagree about
// the order.
void kpqDagAppend(const ScannedRing& scan, u32* command, u32 kind, u32 index, u32 stamp) {
  Channel* const channel = scan.channel_for(stamp);
  if (!channel || channel->data_master != data_master_of(kind, command)) return;
  if (gpu_channel_entry(stamp) != channel->made)
    KSQ_abort(
        "DAG: Non Sequential Stamp Updates seen entryIdx 0x%x roots.dag 0x%x stampIdx 0x%x stampValue 0x%x "
        "channel %p channelRingCommandIndex 0x%x",
        gpu_channel_entry(stamp), channel->made, scan.number, stamp, static_cast<void*>(scan.context), index);
  Entry& entry = channel->entries[channel->made];
  entry = {.state = Entry::kCreated,
           .channel = static_cast<u8>(scan.number),
           .barriers = channel->barriers,
           .kind = static_cast<u8>(kind),
           .waits_unaccepted = channel->has_late_barriers,
           .command_index = index,
           .command = command,
           .attachment = channel->attachment};
  if (!entry.is_stamp_command() && !find_stream(entry)) return;
  channel->barriers = 0;
  channel->has_late_barriers = false;
  channel->attachment = 0;
  channel->made = next_entry(channel->made);
  kpqChannelSets.to_accept.add(scan.number);
}

void add_barrier(const ScannedRing& scan, const GpuBarrier& barrier) {
  Channel* const channel = scan.channel_for(barrier.stamp);
  if (!channel) return;
  ++channel->barriers;
  channel->has_late_barriers |= barrier.late != 0;
}

void add_command(const ScannedRing& scan, u32 index) {
  const u64 address = scan.ring.commands[index].address;
  const u32* const start = host_record(GpuPointer<u32>{address});
  if (!start) return;
  const u32 kind = *start;
  if (kind >= kCommandKindCount || !is_host_memory(address, kGpuWorkFieldOffsets[kind].size)) return;
  const auto attach = [&](u32 stamp) {
    if (Channel* const channel = scan.channel_for(stamp)) channel->attachment = address;
  };
  switch (kind) {
    case kBarrier: add_barrier(scan, *reinterpret_cast<GpuBarrier*>(address)); break;
    case kGrowParameterBuffer:
      attach(reinterpret_cast<GpuGrowParameterBufferCommand*>(address)->stamp);
      break;
    case kRebuildParameterBuffer:
      attach(reinterpret_cast<GpuRebuildParameterBufferCommand*>(address)->stamp);
      break;
    default:
      const auto completion =
          *reinterpret_cast<GpuCompletion*>(address + kGpuWorkFieldOffsets[kind].completion);
      if (kind == kStampCommand)
        report(GpuEvent::kStampCommandQueued, kind, completion.stamp, index, scan.number);
      if (completion.channel == scan.number)
        kpqDagAppend(scan, reinterpret_cast<u32*>(address), kind, index, completion.stamp);
  }
}

void kpqCommandRingScan(const ScannedRing& scan, const Channel& channel, u32 from, u32 end) {
  const u32 size = scan.ring.size;
  for (; from != end && !channel.is_full(); from = (from + 1) % size) add_command(scan, from);
  scan.context->scanned = from;
}
}  // namespace

bool kpqCommandRingSubmit(GpuChannelContext* context, u32 number, u32 data_master) {
  const Channel& channel = kpqChannels[number];
  const ScannedRing scan{context, number, data_master,
                         channel.context ? channel.ring : command_ring_of(*context)};
  const u32 size = scan.ring.size, end = context->write;
  const u32 scanned = context->scanned;
  if (scanned >= size || end >= size) return false;
  scan.ring.control->write = end;
  kpqCommandRingScan(scan, channel, scanned, end);
  // If the channel is free or idle now, all commands were skipped, and no completed work will move the host's read
  // index.
  if (!channel.context || channel.is_idle()) scan.ring.control->read = context->scanned;
  return channel.context && kpqChannelAccept(number);
}
