#include "gpu/streams/time_stamps.h"

#include <algorithm>

#include "gpu/hardware/gpu.h"
#include "gpu/memory/host_memory.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/work/data_master.h"

namespace {
constexpr struct {
  u32 start, end;  // register offsets
  GpuEvent event;
} kStampRegisters[kDataMasterCount] = {
    {0x10860, 0x10868, GpuEvent::kVertexWorkTimeMeasured},
    {0x10850, 0x10858, GpuEvent::kPixelWorkTimeMeasured},
    {0x10870, 0x10878, GpuEvent::kComputeWorkTimeMeasured},
};

u64 read_time_stamp(u32 offset) {
  constexpr u64 kTicks = (u64{1} << 54) - 1;
  return (read_register64(kpqGpu.base + offset) & kTicks) + kpqTimeOffset;
}

void extend_range(const GpuTimeRange& range, u64 start, u64 end) {
  if (u64* const first = host_record(range.first); first && (!*first || *first > start)) *first = start;
  if (u64* const last = host_record(range.last); last && *last < end) *last = end;
}

// Converts the time to nanoseconds and stores it at `address`. Ignores addresses outside the memory for time stamps.
void store_nanoseconds(GpuPointer<u64> address, u64 ticks) {
  constexpr u64 kReach = 8 * 0x7F'FFFF;
  if (address.address - kpqConfiguration.time_stamps > kReach) return;
  if (u64* const stamp = host_record(address)) *stamp = ticks * 125 / 3;
}
}  // namespace

void KPQHALCommandBufferTimestampEnd(u32 identifier, u32 data_master, u32 argument,
                                     GpuPointer<GpuTimeRange> range, GpuPointer<GpuStampAddresses> stamps) {
  if (data_master >= kDataMasterCount) return;
  const auto& registers = kStampRegisters[data_master];
  u64 start = read_time_stamp(registers.start);
  const u64 end = read_time_stamp(registers.end);
  report(registers.event, identifier, argument, start, end);
  const u64 started = kpqDataMasters[data_master]->instances[argument].entry->started;
  // If the GPU has not run the work, or was restarted since, the registers contain the times of earlier work, or 0.
  if (end < started) return;
  // If older work of the data master was stopped at the same time, the registers contain the start of that work.
  start = std::max(start, started);
  if (const GpuTimeRange* const widened = host_record(range)) extend_range(*widened, start, end);
  if (GpuStampAddresses* const places = host_record(stamps)) {
    store_nanoseconds(places->start, start);
    store_nanoseconds(places->end, end);
    places->start = {};  // so that the times are stored only once
  }
}
