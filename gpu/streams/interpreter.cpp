#include "gpu/recovery/recovery.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"
#include "gpu/work/state.h"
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
  master.for_each_running(master.waiting, [&](u32 instance) {
    if (kpqIrqPending & master.instances[instance].awaited << instance)
      run({master, instance, *master.instances[instance].entry});
  });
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
  if (ready.is_empty() || master.is_parked || master.has_ended_pass) return false;
  const ChannelMask demoted = demoted_channels(), busy = kpqChannelSets.in_flight;
  for (const ChannelMask& group : {ready - demoted, ready & demoted})
    for (const ChannelMask& channels : {group - busy, group & busy})
      if (Entry* const entry = kpqSchedulerPick(channels, master.number)) return begin(master, *entry), true;
  return false;
}

// Lets one piece of work of these channels begin. What begins may end at once and make way for something more urgent, so
// everybody looks from the top after that.
bool kpqCommandRingProcess(const ChannelMask& channels) {
  const ChannelMask ready = channels & (kpqChannelSets.to_dispatch | kpqChannelSets.to_resume);
  if (ready.is_empty()) return false;
  for (const u32 d : kDataMasterOrder)
    if (begin_next(ready, *kpqDataMasters[d])) return true;
  return false;
}

// The most urgent work has the GPU for itself, unless it needs memory that others have.
bool is_reserved() {
  const ChannelSets& sets = kpqChannelSets;
  const ChannelMask busy = ((sets.to_dispatch | sets.to_resume) - sets.held_up) | sets.in_flight;
  return !(busy & sets.most_urgent).is_empty() && !vertex_needs_memory();
}

bool begin_most_urgent() {
  if (kpqHoldFlag) return false;
  if (kpqCommandRingProcess(kpqChannelSets.most_urgent)) return true;
  if (is_reserved()) return false;
  for (const ChannelMask& channels : kpqChannelSets.level)
    if (kpqCommandRingProcess(channels)) return true;
  return false;
}
}  // namespace

void kpqCompletionPass() {
  kpqChannelSets.held_up = {};
#pragma GCC unroll 3
  for (const u32 d : kDataMasterOrder) {
    kpqDataMasters[d]->has_ended_pass = false;
    kpqDataMasters[d]->prepare_pass();
  }
#pragma GCC unroll 3
  for (const u32 d : kDataMasterOrder) resume(*kpqDataMasters[d]);
  while (begin_most_urgent()) {
  }
}
