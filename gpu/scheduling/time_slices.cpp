#include "gpu/scheduling/time_slices.h"

#include <algorithm>
#include <span>

#include "gpu/memory/init_data.h"
#include "gpu/performance/performance_state.h"
#include "gpu/reports/event_ring.h"
#include "gpu/requests/control.h"
#include "gpu/scheduling/parking.h"
#include "gpu/work/in_flight.h"
#include "kernel/crash.h"

namespace {
constexpr u32 kSlotCount = 128, kTimeBudgetGroupCount = 64;
constexpr u32 kSchedulingClassWeights[kGpuSchedulingClassCount] = {20, 15, 4, 1, 0};

struct TimeBudgetGroup {
  u32 identifier, weight, references;  // the group is free if `references` is 0
};

TimeSlice slices[kSlotCount];
TimeBudgetGroup groups[kTimeBudgetGroupCount];

u32 slot_of(const TimeSlice& slice) { return static_cast<u32>(&slice - slices); }

GpuSchedulerBlock& counts() { return kpqSharedTable->scheduler; }

void update_budget_group_count() {
  counts().groups = static_cast<u32>(
      std::ranges::count_if(groups, [](const TimeBudgetGroup& group) { return group.references != 0; }));
  counts().budgets_changed = 1;
}

// Returns how much GPU time a context may use until the next period, in the units of the GPU's counters.
u32 calculate_time_budget(const TimeSlice& slice) {
  const u32 sharers = counts().groups * groups[slice.group].weight;
  const u32 capacity = kpqFrequency * 16000 / 64512;  // depends on the clock of the current performance state
  return sharers ? capacity * slice.weight * 8 / sharers : 0;
}

GpuTimeSlice make_empty_time_slice() {
  return {
      .group = GpuTimeSlice::kNone, .slot = GpuTimeSlice::kNone, .is_new = 1, .mark = GpuTimeSlice::kNone};
}

// Selects the slice to free for another context: one without work if possible.
TimeSlice& slice_to_reclaim() {
  constexpr u32 kLast = 63;
  TimeSlice* busy = nullptr;
  for (TimeSlice& slice : slices) {
    if (!slice.address) continue;
    if (slice.channels.is_empty()) return slice;
    if (!busy || slot_of(slice) <= kLast) busy = &slice;
  }
  return *busy;
}

void reclaim_time_slice() {
  TimeSlice& slice = slice_to_reclaim();
  const GpuTimeSlice* const record = slice.record();
  report(GpuEvent::kTimeSliceReclaimed, slot_of(slice), record ? static_cast<u32>(record->countdown) : 0,
         record ? record->level : 0);
  kpqTimeSliceFree(slice);
}

TimeSlice& find_free_slot() {
  for (;;) {
    for (TimeSlice& slice : slices)
      if (!slice.address) return slice;
    reclaim_time_slice();
  }
}

u32 find_or_add_group(u32 identifier) {
  for (;;) {
    const auto is_it = [=](const TimeBudgetGroup& group) {
      return group.references && group.identifier == identifier;
    };
    if (const auto known = std::ranges::find_if(groups, is_it); known != std::end(groups))
      return static_cast<u32>(known - groups);
    if (const auto unused = std::ranges::find(groups, 0u, &TimeBudgetGroup::references);
        unused != std::end(groups)) {
      *unused = {.identifier = identifier};
      return static_cast<u32>(unused - groups);
    }
    reclaim_time_slice();
  }
}

TimeSlice& find_or_add_slice(const GpuChannelContext& context, GpuTimeSlice& record) {
  const GpuPointer<GpuTimeSlice> address{reinterpret_cast<u64>(&record)};
  const auto same = [=](const TimeSlice& slice) { return slice.address.address == address.address; };
  const u32 slot = record.slot;
  if (slot < kSlotCount && same(slices[slot])) return slices[slot];
  // The host may have reset `record`, which then no longer contains the slot of its old slice.
  if (const auto old = std::ranges::find_if(slices, same); old != std::end(slices)) kpqTimeSliceFree(*old);
  TimeSlice& slice = find_free_slot();
  const u32 group = find_or_add_group(context.group);
  ++groups[group].references;
  slice = {.address = address, .group = group, .weight = 0, .channels = {}};
  update_budget_group_count();
  record.group = static_cast<u8>(group);
  record.slot = static_cast<u8>(slot_of(slice));
  return slice;
}

void publish_channels(const TimeSlice& slice, GpuTimeSlice& record) {
  for (u32 i = 0; i < 2; ++i) record.channels[i] = slice.channels.word(i);
}
}  // namespace

TimeSlice* join_time_slice(const Channel& channel, GpuTimeSlice& record) {
  if ((record.slot == GpuTimeSlice::kNone) != (record.group == GpuTimeSlice::kNone))
    KSQ_abort("Invalid Index in Scheduler State! (queue_table_index %d) (pid_table_index %d)", record.slot,
              record.group);
  TimeSlice& slice = find_or_add_slice(*channel.context, record);
  record.level = static_cast<u8>(channel.level);
  if (slice.channels.is_empty()) {
    slice.weight = kSchedulingClassWeights[channel.scheduling_class];
    record.weight = static_cast<u8>(slice.weight);
    groups[slice.group].weight += slice.weight;
    record.budget = calculate_time_budget(slice);
  }
  slice.channels.add(channel.number());
  publish_channels(slice, record);
  return &slice;
}

void leave_time_slice(const Channel& channel) {
  if (!channel.time_slice) return;
  TimeSlice& slice = *channel.time_slice;
  slice.channels.remove(channel.number());
  if (slice.channels.is_empty()) groups[slice.group].weight -= slice.weight;
  if (GpuTimeSlice* const record = slice.record()) publish_channels(slice, *record);
}

void kpqTimeSliceFree(TimeSlice& slice) {
  if (!slice.address) return;
  report(GpuEvent::kTimeSliceReleased, 1, slot_of(slice), slice.group, slice.address.address);
  TimeBudgetGroup& group = groups[slice.group];
  if (!slice.channels.is_empty()) group.weight -= slice.weight;
  for (const u32 channel : slice.channels) kpqChannels[channel].time_slice = nullptr;
  --group.references;
  if (GpuTimeSlice* const record = slice.record()) *record = make_empty_time_slice();
  slice = {};
  update_budget_group_count();
}

void kpqTimeSliceReset(bool full) {
  GpuSchedulerBlock& block = counts();
  if (!full && block.mark == GpuSchedulerBlock::kInitializedMark) {
    if (block.compute_requested) set_parked(kCompute, true);
    return;
  }
  for (TimeSlice& slice : slices) kpqTimeSliceFree(slice);
  block = {.budgets_changed = 1, .mark = GpuSchedulerBlock::kInitializedMark};
}

void expire_time_slices() {
  set_demoted_channels({});
  for (TimeSlice& slice : slices) {
    if (!slice.address) continue;
    GpuTimeSlice* const record = slice.record();
    if (record && record->is_new && slice.channels.is_empty()) --record->countdown;
    if (!record || record->countdown <= 0) {
      if (slice.channels.is_empty()) kpqTimeSliceFree(slice);
      continue;
    }
    if (counts().budgets_changed && !slice.channels.is_empty()) {
      record->budget = calculate_time_budget(slice);
      record->is_new = 0;
    }
    record->used = 0;
  }
  counts().budgets_changed = 0;
}

void release_time_slice(const GpuDeviceControlCommand& command) {
  const auto& request = command.as<GpuReleaseTimeSliceCommand>();
  const LockGuard lock(kpqWorkStateLock);
  if (request.slot >= kSlotCount || request.group == GpuTimeSlice::kNone) return;
  TimeSlice& slice = slices[request.slot];
  if (slice.address.address == request.time_slice) kpqTimeSliceFree(slice);
}
