#include "gpu/checks/progress.h"

#include <algorithm>
#include <bit>

#include "gpu/data_masters/vertex/vertex.h"
#include "gpu/hardware/gpu.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/host_ring.h"
#include "gpu/threads/events.h"
#include "gpu/work/data_master.h"
#include "gpu/work/state.h"

namespace {
// A range of 64-bit registers, from the first to the last offset. `selection` selects the unit for registers that exist
// once per unit.
struct RegisterRange {
  u32 first, last;
  u64 selection = 0;
};
constexpr u64 unit_selection_bits(u64 number) { return number << 40 | u64{1} << 44; }

constexpr u32 kMaxProgressRegisterRanges = 7, kMaxProgressValues = 11;
constexpr RegisterRange kProgressRegisters[kDataMasterCount][kMaxProgressRegisterRanges] = {
    {{0x10B38, 0x10B38},
     {0x14CF0, 0x14D00},
     {0x14838, 0x14840, unit_selection_bits(2)},
     {0x11218, 0x11218, unit_selection_bits(1)}},
    {{0x10B10, 0x10B10},
     {0x16300, 0x16308},
     {0x13020, 0x13020, unit_selection_bits(2)},
     {0x15150, 0x15150, unit_selection_bits(2)},
     {0x15388, 0x15390, unit_selection_bits(2)},
     {0x15510, 0x15518, unit_selection_bits(2)},
     {0x11228, 0x11228, unit_selection_bits(1)}},
    {{0x10B60, 0x10B60}, {0x11238, 0x11238, unit_selection_bits(1)}},
};

// The register values of a queue at its previous check.
struct PreviousRegisterValues {
  u64 values[kMaxProgressValues];

  bool update(u32 index, u64 value) {  // returns whether the value has changed
    const bool has_changed = values[index] != value;
    values[index] = value;
    return has_changed;
  }
  void clear() { std::ranges::fill(values, ~u64{0}); }
};
PreviousRegisterValues previous_values[kDataMasterCount][DataMaster::kMaxInstanceGroups];
u32 checked_power_ups[kDataMasterCount];

u64 read_all(u32 instances, u32 offset, u64 selection) {
  u64 sum = 0;
  for (u64 i = 0; instances >> i; ++i)
    if (instances >> i & 1) sum += read_selected_register(selection | i << 48 | (offset & ~7u));
  return sum;
}

// Returns whether any of the registers has changed since the last check. The lock is needed because all threads select
// registers through the same port.
bool has_made_progress(const DataMaster& master, u32 group) {
  const LockGuard lock(kpqWorkStateLock);
  PreviousRegisterValues& it = previous_values[master.number][group];
  const u32 instances = master.group(group) & master.enabled;
  bool has_changed = false;
  u32 index = 0;
  for (const auto& [first, last, selection] : kProgressRegisters[master.number])
    for (u32 offset = first; offset && offset <= last; offset += 8)
      has_changed |= it.update(index++, instances ? read_all(instances, offset, selection) : 0);
  const RegisterRange& main = kProgressRegisters[master.number][0];
  if (instances) has_changed |= read_all(instances, main.first, main.selection) != it.values[0];
  if (master.number == kPixel) has_changed |= it.update(index, kpqShared.pixel->skipped);
  // Work that has just been resumed may not have had time for progress.
  if (master.number == kVertex) has_changed |= it.update(index, kpqVertex.resumed);
  return has_changed;
}

// Returns the state of a queue (the work of one group of instances) that makes no progress. The queue is not hung if
// any data master has recently begun or ended work, since it may be waiting for that data master.
GpuQueueProgress::State state_without_progress(const DataMaster& master, u32 group, u64 time) {
  constexpr u32 kInterrupts[kDataMasterCount] = {0x33'3000, 0x700'0070, 0x1};
  constexpr u64 kTimeout = 24'000;
  if (!kpqInstanceGroupActive(master.number, group)) return GpuQueueProgress::kProgressing;
  if (read<InterruptStatus>(kpqGpu).word & kInterrupts[master.number]) return GpuQueueProgress::kProgressing;
  return time - last_activity_time() < kTimeout ? GpuQueueProgress::kStalled : GpuQueueProgress::kHung;
}

void increment_progress_counter() { ++kpqMapRequestBlock->progress; }

// Updates the state of a queue. Returns whether the recovery thread has to examine it.
bool update_queue_state(const DataMaster& master, u32 group, GpuQueueProgress& queue) {
  const bool has_progressed = has_made_progress(master, group);
  queue.unchanged = 0;
  if (has_progressed) increment_progress_counter();
  if (!kpqConfiguration.detects_hangs && !has_progressed) return false;
  const LockGuard lock(kpqWorkStateLock);
  const u64 time = now();
  const u32 before = queue.state;
  queue.checked = time;
  if (!kpqConfiguration.detects_hangs) return false;
  queue.state = has_progressed ? GpuQueueProgress::kProgressing : state_without_progress(master, group, time);
  return queue.state != before || queue.state == GpuQueueProgress::kHung;
}

u32 queue_check_period(const DataMaster& master) {
  const GpuStateArea& state = *kpqStateArea;
  switch (master.number) {
    case kVertex: return state.vertex_period;
    case kPixel: return state.pixel_period;
    default: return state.compute_period;
  }
}

// The GPU's registers count from 0 again when the GPU is switched on, so older values cannot be compared with them.
void discard_outdated_progress_values(const DataMaster& master) {
  const u32 power_ups = kpqShared.power->power_ups;
  if (checked_power_ups[master.number] == power_ups) return;
  checked_power_ups[master.number] = power_ups;
  for (PreviousRegisterValues& it : previous_values[master.number]) it.clear();
}

bool check_queue_progress(const DataMaster& master, u32 group, GpuQueueProgress& queue) {
  if (!kpqInstanceGroupActive(master.number, group)) return false;
  if (master.number == kVertex && is_vertex_work_waiting()) return false;
  if (queue.passes >= queue_check_period(master)) queue.passes = 0;
  const bool is_due = queue.passes == 0;
  ++queue.passes;
  if (!is_due) return false;
  report(GpuEvent::kQueueProgressChecked, master.number);
  discard_outdated_progress_values(master);
  return update_queue_state(master, group, queue);
}

void count_ended_work() {
  static u32 last;
  u32 ended = 0;
  for (const DataMaster* const master : kpqDataMasters)
    ended += master->starts - static_cast<u32>(std::popcount(master->active));
  if (ended == last) return;
  last = ended;
  increment_progress_counter();
}
}  // namespace

u64 last_activity_time() {
  u64 newest = 0;
  for (const DataMaster* const master : kpqDataMasters) newest = std::max(newest, master->last_activity_time);
  return newest;
}

void check_progress() {
  bool is_suspicious = false;
  for (const DataMaster* const master : kpqDataMasters) {
    const std::span<GpuQueueProgress> queues = master->progress();
    for (u32 group = 0; group < queues.size(); ++group)
      is_suspicious |= check_queue_progress(*master, group, queues[group]);
  }
  count_ended_work();
  memory_barrier();
  if (is_suspicious) kpqPostEvent(kpqRecovery, kRecoveryRequested);
}
