#include "gpu/scheduling/gpu_time.h"

#include "gpu/hardware/gpu.h"
#include "gpu/memory/host_memory.h"
#include "gpu/reports/host_ring.h"
#include "gpu/scheduling/time_slices.h"
#include "gpu/work/in_flight.h"

namespace {
struct InstanceUsage {
  GpuPointer<u64> counter;  // the host's counter of the GPU time that the running work has used
  u64 counted;              // the value of `*counter` when it was last read
  u64 since;
  u64 busy;  // busy time since the last call of consume_busy_time()
};
InstanceUsage usages[kDataMasterCount][3];

u64 read_busy_time(u32 data_master, u32 instance) {
  switch (data_master) {
    case kVertex: return read_selected_register(0x10938 | u64{instance} << 48);
    case kPixel: return read_selected_register(0x10930 | u64{instance} << 48);
    default: return read<WordRegister<0x10928, u64>>(kpqGpu).word;
  }
}

// Updates the context's time slice: adds the GPU time that the running work has used since the last call. Returns
// whether the slice has exceeded its budget. The budget does not limit work of the most urgent level.
bool update_time_slice(InstanceUsage& usage, GpuChannelContext& context) {
  const u64* const counter = host_record(usage.counter);
  if (!counter) return false;
  constexpr u64 kMillisecond = 24'000, kNearly = 12;
  const u64 count = *counter, milliseconds = (now() - usage.since + kNearly) / kMillisecond;
  context.run_time += static_cast<u32>(milliseconds);
  const u64 used = count >= usage.counted ? count - usage.counted : count;
  usage.since += milliseconds * kMillisecond;  // the remainder is counted next time
  usage.counted = count;
  GpuTimeSlice* const slice = host_record(context.time_slice);
  if (!slice) return false;
  slice->used += static_cast<u32>(used);
  return slice->used > slice->budget && context.level;
}

void collect_busy_time(u32 data_master, u32 instance) {
  const u64 busy = read_busy_time(data_master, instance);
  if (!busy) return;
  InstanceUsage& usage = usages[data_master][instance];
  usage.busy += busy;
  if (u64* const counter = host_record(usage.counter)) *counter += busy;
}

void demote_channels(const GpuChannelContext& context) {
  const Channel& channel = kpqChannels[context.channel % kGpuChannelCount];
  if (channel.context == &context && channel.time_slice)
    set_demoted_channels(demoted_channels() | channel.time_slice->channels);
}
}  // namespace

void kpqCollectCounters(u32 data_master, u32 instances) {
  for (u32 i = 0; i < kGpuInstanceCounts[data_master]; ++i)
    if (instances >> i & 1) collect_busy_time(data_master, i);
}

u64 consume_busy_time(u32 data_master) {
  u64 sum = 0;
  for (InstanceUsage& usage : usages[data_master]) {
    sum += usage.busy;
    usage.busy = 0;
  }
  return sum;
}

void start_counting_gpu_time(u32 data_master, u32 instance, GpuPointer<u64> counter) {
  collect_busy_time(data_master, instance);
  InstanceUsage& usage = usages[data_master][instance];
  const u64* const place = host_record(counter);
  usage = {.counter = counter, .counted = place ? *place : 0, .since = now(), .busy = usage.busy};
}

void kpqAccountDataMaster(u32 data_master, u32 instance, GpuChannelContext* context) {
  collect_busy_time(data_master, instance);
  InstanceUsage& usage = usages[data_master][instance];
  if (context && update_time_slice(usage, *context)) demote_channels(*context);
  usage.counter = {};
}

void stop_counting_gpu_times() {
  for (auto& of_data_master : usages)
    for (InstanceUsage& usage : of_data_master) usage = {};
}

bool update_running_time_slice(u32 data_master, u32 instance, GpuChannelContext& context) {
  if (!update_time_slice(usages[data_master][instance], context)) return false;
  demote_channels(context);
  return true;
}
