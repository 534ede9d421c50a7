#include "gpu/work/data_master.h"

#include <algorithm>
#include <bit>

#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/threads/recovery_state.h"

namespace {
constexpr struct {
  u32 groups[DataMaster::kMaxInstanceGroups];
  u32 aside, usual, preferred;
  u32 single;  // the data master's bit in GpuConfiguration::single_instance
} kInstanceLayouts[kDataMasterCount] = {
    {.groups = {3}, .aside = 0, .usual = 3, .preferred = 0, .single = 1 << 0},
    {.groups = {3, 4}, .aside = 4, .usual = 3, .preferred = 4, .single = 1 << 1},
    {.groups = {1}, .aside = 0, .usual = 1, .preferred = 0, .single = 1 << 2},
};
}  // namespace

u32 DataMaster::group(u32 index) const { return kInstanceLayouts[number].groups[index]; }

void DataMaster::reset() {
  const auto& layout = kInstanceLayouts[number];
  const bool is_single = kpqConfiguration.single_instance & layout.single;
  const u32 there = (1u << kGpuInstanceCounts[number]) - 1;
  const u32 selected = there & kpqConfiguration.instances[number];
  enabled = is_single ? 1 : selected ? selected : there;
  preferred = is_single ? 0 : layout.preferred & enabled;
  aside = layout.aside & enabled;
  usual = layout.usual & enabled;
  if (!usual) {
    usual = aside;
    preferred &= ~aside;
  }
  if (!aside) aside = usual;
  active = 0;
  waiting = 0;
  being_stopped = 0;
  starts = 0;
  is_ready = false;
  is_parked = false;
  last_activity_time = 0;
  for (Instance& instance : instances) instance = {};
}

u32 DataMaster::allocate_instance(Entry& entry) {
  Channel& channel = kpqChannels[entry.channel];
  const u32 allowed = channel.instances & entry.allowed_instances_mask;
  const u32 instance = static_cast<u32>(std::countr_zero(allowed & available_instances_mask()));
  const u32 bit = 1 << instance;
  channel.instances = group(instance_group(instance)) & allowed & ~bit;
  active |= bit;
  instances[instance] = {.entry = &entry, .sequence = starts++};
  return instance;
}

void DataMaster::release(u32 instance) {
  Entry& entry = *instances[instance].entry;
  Channel& channel = kpqChannels[entry.channel];
  const u32 bit = 1 << instance, together = group(instance_group(instance));
  channel.instances |= bit;
  if ((channel.instances & together) == (together & entry.allowed_instances_mask))
    channel.instances = enabled;
  active &= ~bit;
  waiting &= ~bit;
  being_stopped &= ~bit;
  instances[instance] = {};
}

bool DataMaster::awaits_answer(const Channel& channel) {
  const u32 missing = channel.context->unacknowledged;
  if (missing) report(GpuEvent::kAcknowledgementsPending, reinterpret_cast<u64>(channel.context), missing);
  return missing;
}

bool has_active_instance() {
  return std::ranges::any_of(kpqDataMasters, [](const DataMaster* master) { return master->active; });
}

void kpqSchedulerReset() {
  for (DataMaster* const master : kpqDataMasters) master->reset();
  kpqRecoveryFlag = 0;
  kpqHoldFlag = 0;
}

void kpqSchedulerStart() {
  kpqSchedulerReset();
  for (DataMaster* const master : kpqDataMasters) master->is_ready = true;
}
