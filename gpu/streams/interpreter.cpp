#include <bit>

#include "gpu/recovery/recovery.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"
#include "gpu/work/work.h"
#include "kernel/host/crashlog.h"

u32 kpqIrqPending;

namespace {
constexpr struct {
  KPQSKUCommandType type;
  Stream::Next (*run)(Stream&);
} kCommands[] = {
    {KPQSKUCommandTypeWaitEvent, wait_event},          {KPQSKUCommandTypePostEvent, post_event},
    {KPQSKUCommandTypeRegWrite8, write_register},      {KPQSKUCommandTypeRegWrite32, write_register},
    {KPQSKUCommandTypeRegWrite64, write_register},     {KPQSKUCommandTypeRegRead8, read_register},
    {KPQSKUCommandTypeRegRead32, read_register},       {KPQSKUCommandTypeRegRead64, read_register},
    {KPQSKUCommandTypeRegPoll32, poll_register},       {KPQSKUCommandTypeRegPoll64, poll_register},
    {KPQSKUCommandTypeMemWrite32, write_memory},       {KPQSKUCommandTypeMemWrite64, write_memory},
    {KPQSKUCommandTypeMemRead32, read_memory},         {KPQSKUCommandTypeMemRead64, read_memory},
    {KPQSKUCommandTypeSetCondition, set_condition},    {KPQSKUCommandTypeAlu, calculate},
    {KPQSKUCommandTypeAddImmediate, add_immediate},    {KPQSKUCommandTypeRetire, retire},
    {KPQSKUCommandTypeTimestamp, take_times},          {KPQSKUCommandTypeTrace, trace},
    {KPQSKUCommandTypeParameterBuffer, bind_buffer},   {KPQSKUCommandTypeBranch, branch},
    {KPQSKUCommandTypePerfCounter, count_performance}, {KPQSKUCommandTypeFragmentCounter, render_part},
    {KPQSKUCommandTypeRegBlockCopy, copy_registers},   {KPQSKUCommandTypeVertexStart, start_vertex},
    {KPQSKUCommandTypeVertexEnd, end_vertex},          {KPQSKUCommandTypeFragmentStart, start_pixel},
    {KPQSKUCommandTypeFragmentEnd, end_pixel},         {KPQSKUCommandTypeFragmentStart2, start_plain_pixel},
    {KPQSKUCommandTypeFragmentEnd2, end_plain_pixel},  {KPQSKUCommandTypeComputeStart, start_compute},
    {KPQSKUCommandTypeComputeEnd, end_compute},
};

struct Table {
  Stream::Next (*run[64])(Stream&){};
  consteval Table() {
    for (const auto& [type, function] : kCommands) run[type] = function;
  }
};
constexpr Table kTable;

[[noreturn]] void refuse_type(u32 type) {
  switch (type) {
    case KPQSKUCommandTypeRegWriteStream: KSQ_abort("KPQSKUCommandTypeRegWriteStream is not supported");
    case KPQSKUCommandTypeJump: KSQ_abort("KPQSKUCommandTypeJump is not supported");
    case KPQSKUCommandTypeCall: KSQ_abort("KPQSKUCommandTypeCall is not supported");
    case KPQSKUCommandTypeReturn: KSQ_abort("KPQSKUCommandTypeReturn is not supported");
    default: KSQ_abort("Unknown SKU command type %u", type);
  }
}

void run(Stream stream) {
  stream.data_master.select(stream.instance);
  Stream::Next next;
  do {
    const u32 type = stream.word().type;
    const auto command = kTable.run[type];
    if (!command) refuse_type(type);
    next = command(stream);
  } while (next == Stream::kGoesOn);
}

void resume(DataMaster& master) {
  for (u32 left = master.waiting; left; left &= left - 1) {
    const u32 instance = static_cast<u32>(std::countr_zero(left));
    if (kpqIrqPending & master.instances[instance].awaited << instance)
      run({master, instance, *master.instances[instance].entry});
  }
}

void begin(DataMaster& master, Entry& entry) {
  if (entry.is_stamp_only()) {
    const GpuCompletion completion = entry.completion();
    kpqStampWrite(entry, host_record(completion.stamp_word), completion.stamp);
    kpqPostEvent(kpqBackground, 1 << master.number);  // it completes what is retired
  } else {
    const u32 instance = master.take_instance(entry);
    run({master, instance, entry});
  }
}

// The first of these channels whose turn it is.
bool begin_next(const ChannelMask& channels, DataMaster& master) {
  const ChannelMask ready = channels & kpqChannelSets.data_master[master.number];
  if (ready.is_empty() || master.is_parked) return false;
  const ChannelMask last = demoted_channels(), busy = kpqChannelSets.in_flight;
  for (const ChannelMask& group :
       {ready - last - busy, (ready - last) & busy, (ready & last) - busy, ready & last & busy})
    if (Entry* const entry = kpqSchedulerPick(group, master.number)) return begin(master, *entry), true;
  return false;
}

// What begins may end at once and make way for something more urgent, so each looks from the top.
bool begin_most_urgent() {
  const ChannelSets& sets = kpqChannelSets;
  const ChannelMask ready = sets.to_dispatch | sets.to_resume;
  if (ready.is_empty() || kpqHoldFlag) return false;
  for (const u32 d : kDataMasterOrder)
    if (begin_next(ready & sets.most_urgent, *kpqDataMasters[d])) return true;
  for (u32 level = 0; level < kGpuLevels; ++level)
    for (const u32 d : kDataMasterOrder)
      if (begin_next(ready & sets.level[level], *kpqDataMasters[d])) return true;
  return false;
}
}  // namespace

void kpqCompletionPass() {
  for (const u32 d : kDataMasterOrder) kpqDataMasters[d]->prepare_pass();
  for (const u32 d : kDataMasterOrder) resume(*kpqDataMasters[d]);
  while (begin_most_urgent()) {
  }
}
