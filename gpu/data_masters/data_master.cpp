#include "gpu/data_masters/data_master.h"

#include <bit>

namespace {
// Instances that work together. A channel keeps to one group while it has work there.
constexpr u32 kGroups[kDataMasters][3] = {{3, 3}, {3, 3, 4}, {1}};
}  // namespace

u32 DataMaster::take_instance(Entry& entry) {
  Channel& channel = kpqChannels[entry.channel];
  const u32 allowed = channel.instances & entry.allowed_instances;
  const u32 instance = static_cast<u32>(std::countr_zero(allowed & free_instances()));
  const u32 bit = 1 << instance;
  channel.instances = kGroups[number][instance] & allowed & ~bit;
  active |= bit;
  instances[instance] = {.entry = &entry, .sequence = starts++};
  return instance;
}

void DataMaster::release(u32 instance) {
  Entry& entry = *instances[instance].entry;
  Channel& channel = kpqChannels[entry.channel];
  const u32 bit = 1 << instance, group = kGroups[number][instance];
  channel.instances |= bit;
  if ((channel.instances & group) == (group & entry.allowed_instances)) channel.instances = enabled;
  active &= ~bit;
  waiting &= ~bit;
  being_stopped &= ~bit;
  instances[instance] = {};
}
