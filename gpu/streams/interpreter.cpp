#include <bit>

#include "gpu/streams/stream.h"
#include "gpu/work/work.h"
#include "kernel/host/crashlog.h"

u32 kpqIrqPending;

namespace {
constexpr struct {
  KPQSKUCommandType type;
  StreamCommand run;
} kCommands[] = {
    {KPQSKUCommandTypeWaitEvent, wait_event},
    {KPQSKUCommandTypeRegWrite32, write_register},
    {KPQSKUCommandTypeRegWrite64, write_register},
    {KPQSKUCommandTypeMemWrite32, write_memory},
    {KPQSKUCommandTypeMemWrite64, write_memory},
    {KPQSKUCommandTypeRetire, retire},
    {KPQSKUCommandTypeTrace, trace},
    {KPQSKUCommandTypeComputeStart, start_compute},
    {KPQSKUCommandTypeComputeEnd, end_compute},
};

struct Table {
  StreamCommand run[64]{};
  consteval Table() {
    for (const auto& [type, function] : kCommands) run[type] = function;
  }
};
constexpr Table kTable;

void run(Stream stream) {
  Stream::Next next;
  do {
    const u32 type = stream.word().type;
    const StreamCommand command = kTable.run[type];
    if (!command) KSQ_abort("Unknown SKU command type %u", type);
    next = command(stream);
  } while (next == Stream::kGoesOn);
}

void resume(DataMaster& master) {
  for (u32 left = master.waiting; left; left &= left - 1) {
    const u32 instance = static_cast<u32>(std::countr_zero(left));
    if (kpqIrqPending & master.awaited[instance] << instance)
      run({master, instance, *master.bound[instance]});
  }
}

void begin(DataMaster& master, GpuEntry& entry) {
  if (is_stamp_only(entry)) {
    const auto& completion = reinterpret_cast<const GpuStampOnly*>(entry.command.get())->completion;
    return kpqStampWrite(&entry, completion.stamp_word, completion.stamp);
  }
  const u32 instance = static_cast<u32>(std::countr_zero(master.free_instances()));
  master.active |= 1 << instance;
  master.bound[instance] = &entry;
  run({master, instance, entry});
}
}  // namespace

void kpqCompletionPass() {
  for (const u32 d : kDataMasterOrder) resume(kpqDataMasters[d]);
  const ChannelSets& sets = kpqChannelSets;
  for (u32 level = 0; level < kGpuLevels; ++level)
    for (const u32 d : kDataMasterOrder)
      while (GpuEntry* const entry = kpqSchedulerPick(sets.to_dispatch & sets.of(level, d), d))
        begin(kpqDataMasters[d], *entry);
}
