// Counter sources, which write samples of the performance counters to buffers of the host. Source 0 is the firmware's
// own sampler. All others are samplers of the GPU, which the host describes register by register. Each source has its
// own buffers.
//
// Callers must hold kpqWorkStateLock unless stated otherwise.
#pragma once
#include "gpu/protocol/counters.h"

GpuCounterSource* counter_source(u32 source);  // null if there is no such source
GpuCounterBuffer* counter_buffer(u32 buffer);

// Calls visit(buffer) for each buffer of a source.
template <typename Visit>
void for_each_buffer(const GpuCounterSource& source, Visit visit) {
  const u32 first = source.first_buffer, count = source.buffers;
  for (u32 i = 0; i < count && counter_buffer(first + i); ++i) visit(first + i);
}

void kpqHALPerfCtrSourceSetup();  // call whenever counting begins, before the functions below
void kpqHALPerfCtrSourceSamplerSetup(u32 source, u32 buffer);
void kpqHALPerfCtrSourceSamplerRDESetupTrigger(const GpuCounterSource& source);
void kpqHALPerfCtrSourceSamplerEnableHW(u32 source, u32 buffer);

// Call when work begins on an instance. `kind` is the number of the work's data master.
void kpqHALPerfCtrSourceSamplerKickStart(u32 source, u32 buffer, u32 kind, u32 instance, u32 high, u32 low,
                                         const void* work);

void trigger_sampler_at_work_end(const GpuCounterSource& source, u32 kind, u32 instance, u64 value);

void kpqHALPerfCtrSourceSamplerRecovery(u32 source, u32 buffer);
void kpqHALPerfCtrSourceSamplerPowerOff(u32 source, u32 buffer);
// The caller must not hold kpqWorkStateLock, since this function acquires it.
void kpqHALPerfCtrSourceSamplerStop(u32 source, u32 buffer);
