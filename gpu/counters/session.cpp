#include "gpu/counters/session.h"

#include <cstring>

#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"

CounterSession kpqCounterSession;

namespace {
constexpr u32 kMaxSources = 32;

bool has_buffers(const GpuCounterSource& source) {
  bool has_all = true;
  for_each_buffer(source, [&](u32 buffer) {
    const GpuCounterBuffer& record = *counter_buffer(buffer);
    has_all &= record.size && record.base;
  });
  return has_all;
}

void begin(u32 number, GpuCounterSource& source) {
  const u32 flags = source.flags;
  source.is_enabled = flags && has_buffers(source);
  if (!source.is_enabled) return;
  for_each_buffer(source, [=](u32 buffer) { kpqHALPerfCtrSourceSamplerSetup(number, buffer); });
  kpqCounterSession.sources |= 1 << number;
  kpqCounterSession.flags |= flags;
}
}  // namespace

void kpqPerfCtrSessionStart() {
  // If the GPU is already counting, stores its positions in the buffers, so that it continues there.
  for_each_counter_buffer(kpqHALPerfCtrSourceSamplerPowerOff);
  kpqCounterSession = {};
  const u32 size = kpqStateArea->sample_region_size;
  if (u8* const region = host_record(GpuPointer<u8>{kpqStateArea->sample_region}, size))
    std::memset(region, 0, size);
  kpqHALPerfCtrSourceSetup();
  for (u32 i = 0; i < kMaxSources; ++i)
    if (GpuCounterSource* const source = counter_source(i)) begin(i, *source);
  kpqCounterSession.is_begun = true;
  report(GpuEvent::kCounterSessionStarted, kpqCounterSession.sources, kpqCounterSession.flags);
}

void kpqPerfCtrSessionPowerOff() {
  if (!kpqStateArea->sampling) return;
  report(GpuEvent::kCountersPoweredOff);
  for_each_counter_buffer(kpqHALPerfCtrSourceSamplerPowerOff);
  kpqCounterSession = {};
}

void end_session() {
  kpqStateArea->sampling = 0;
  kpqCounterSession = {};
}
