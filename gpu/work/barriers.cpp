#include "gpu/work/barriers.h"

#include <algorithm>

#include "gpu/memory/host_memory.h"
#include "gpu/work/data_master.h"
#include "kernel/crash.h"

namespace {
bool is_barrier_passed(const Entry& entry, const GpuBarrier& barrier) {
  const u32* const word = host_record(barrier.word);
  return !word || static_cast<s32>(barrier.value - *word) <= 0 ||
         kpqDataMasters[kpqChannels[entry.channel].data_master]->can_ignore_barrier(entry, barrier);
}
}  // namespace

// The barriers of an entry are the last `entry.barriers` barrier commands before it in its command ring.
u32 kpqBarrierCheck(Entry& entry) {
  u32 left = entry.barriers;
  if (!left) return kNoPendingBarrier;
  const Channel& channel = kpqChannels[entry.channel];
  u32 index = entry.command_index;
  while (left) {
    index = (index ? index : channel.ring.size) - 1;
    const GpuBarrier* const command =
        host_record(GpuPointer<GpuBarrier>{channel.ring.commands[index].address});
    const u32 kind = command ? command->kind : kCommandKindCount;
    if (kind == kGrowParameterBuffer || kind == kRebuildParameterBuffer) continue;
    if (kind != kBarrier)
      KSQ_abort("command type is %d channel %p commandIndex %d totalBarriers %d index %d", kind,
                static_cast<const void*>(channel.context), entry.command_index, left, index);
    if (!is_barrier_passed(entry, *command)) return std::min(command->channel & 0xFF, kNoGpuChannel);
    --left;
  }
  // A partial render can begin before its barriers are passed, but the rest of that work still has to wait for them.
  if (!entry.partial_render) entry.barriers = 0;
  return kNoPendingBarrier;
}
