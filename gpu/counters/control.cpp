// The host's commands for performance counters. They stop the sampler thread before they change anything that it uses.
#include "gpu/requests/control.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "gpu/counters/collection.h"
#include "gpu/counters/firmware_sampler.h"
#include "gpu/counters/register_list.h"
#include "gpu/counters/register_sampler.h"
#include "gpu/counters/session.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/work/channel.h"

namespace {
constexpr u32 kCollectionBufferCount = std::size(GpuSharedTable{}.collections);

void stop_counting() {
  kpqSharedTable->counters_enabled = 0;
  stop_sampler();
}

void reset_samples() {
  kpqPerfCollectStop();  // depends on the old mode and counter groups
  kpqStateArea->samples_read = 0;
  kpqStateArea->samples_written = 0;
  kpqSharedTable->sample_mode = 0;
  kpqSharedTable->counter_groups = 0;
  kpqSharedTable->counter_flags = 0;
  kpqSharedTable->sample_period = 0;
}

void set_collection_buffer(u32 index, const GpuSetCounterBuffersCommand& command) {
  using Buffer = GpuCounterSampleBuffer;
  GpuCounterCollection& collection = kpqSharedTable->collections[index];
  const u64 place = index * sizeof(Buffer);
  const Buffer* const buffer =
      index < command.count ? host_record(GpuPointer<Buffer>{command.buffers + place}) : nullptr;
  collection.counter_set = 0;
  collection.translation_context = 0;
  collection.size = 0;
  collection.base = 0;
  for (u32 i = 0; i < 2; ++i) {
    collection.positions[i] = 0;
    collection.host_words[i] = 0;
  }
  if (!buffer || !buffer->base) return;
  collection.counter_set = command.counter_set;
  collection.translation_context = command.translation_context;
  collection.size = buffer->size;
  collection.base = buffer->base;
  collection.positions[0] = buffer->position;
  collection.positions[1] = buffer->second_position;
  collection.host_words[0] = command.positions + place + offsetof(Buffer, position);
  collection.host_words[1] = command.positions + place + offsetof(Buffer, second_position);
}
}  // namespace

void set_sample_ring(const GpuDeviceControlCommand& command) {
  const auto& ring = command.as<GpuSetSampleRingCommand>();
  GpuSharedTable& shared = *kpqSharedTable;
  stop_counting();
  const LockGuard lock(kpqWorkStateLock);
  shared.sample_ring = ring.ring;
  shared.sample_ring_size = ring.ring_size;
  shared.sample_scratch = ring.scratch;
  shared.sample_scratch_size = ring.scratch_size;
  reset_samples();
  report(GpuEvent::kSampleRingConfigured, ring.ring, ring.ring_size, ring.scratch, ring.scratch_size);
}

void set_sample_mode(const GpuDeviceControlCommand& command) {
  const auto& mode = command.as<GpuSetSampleModeCommand>();
  GpuSharedTable& shared = *kpqSharedTable;
  stop_counting();
  const LockGuard lock(kpqWorkStateLock);
  reset_samples();
  shared.sample_mode = mode.ring_mode;
  shared.counter_groups = mode.groups;
  shared.counter_flags = mode.flags;
  shared.sample_period = mode.period;
  report(GpuEvent::kSampleModeConfigured, mode.ring_mode, mode.groups, mode.flags, mode.period);
}

void start_counter_sampling(const GpuDeviceControlCommand&) {
  const LockGuard lock(kpqWorkStateLock);
  GpuSharedTable& shared = *kpqSharedTable;
  const bool by_firmware = shared.counter_flags & kSampleByFirmware;
  if (!shared.sample_ring || !(by_firmware || shared.collections[0].base)) return;
  kpqHALPowerOnRegisterSetup();
  if (!by_firmware) kpqPerfCollectStart();
  const bool is_on = by_firmware || !shared.collection_pending;
  report(GpuEvent::kSamplingStarted, !by_firmware, is_on);
  shared.counters_enabled = is_on;
}

void stop_counter_sampling(const GpuDeviceControlCommand&) {
  stop_counting();
  kpqPerfCollectStop();
  report(GpuEvent::kSamplingStopped);
}

void set_register_list(const GpuDeviceControlCommand&) {
  GpuSharedTable& shared = *kpqSharedTable;
  stop_counting();
  const LockGuard lock(kpqWorkStateLock);
  const u32 count = std::min<u32>(kpqStateArea->counter_count, std::size(shared.registers));
  std::copy_n(kpqStateArea->counters, count, shared.registers);
  shared.register_count = count;
  report(GpuEvent::kRegisterListConfigured, count);
}

void set_counter_buffers(const GpuDeviceControlCommand& command) {
  const auto& buffers = command.as<GpuSetCounterBuffersCommand>();
  const LockGuard lock(kpqWorkStateLock);
  const bool continues = buffers.positions && kpqSharedTable->collections[0].is_active;
  kpqPerfCollectStop();  // stores the GPU's positions, which belong to the old buffers
  kpqCPMSQuiesce();
  for (u32 i = 0; i < kCollectionBufferCount; ++i) {
    set_collection_buffer(i, buffers);
    const GpuCounterCollection& it = kpqSharedTable->collections[i];
    report(GpuEvent::kCounterBufferConfigured, i, it.base, it.size,
           it.counter_set | u32{it.translation_context} << 16);
    report(GpuEvent::kCounterBufferState, it.host_words[0], it.host_words[1], it.positions[0],
           it.positions[1]);
  }
  if (continues) kpqPerfCollectStart();
  kpqSharedTable->collection_pending = 0;
}

void set_counter_selectors(const GpuDeviceControlCommand&) {
  const LockGuard lock(kpqWorkStateLock);
  const bool continues = kpqSharedTable->collections[0].is_active;
  kpqPerfCollectStop();
  kpqCPMSQuiesce();
  for (u32 i = 0; i < kCollectionBufferCount; ++i) {
    const GpuCounterSelectorList& list = kpqStateArea->selectors[i];
    GpuCounterCollection& collection = kpqSharedTable->collections[i];
    const u32 count = std::min<u32>(list.count, std::size(collection.selectors));
    std::memcpy(collection.selectors, list.values, count * sizeof(u32));
    collection.selector_count = count;
    report(GpuEvent::kCounterSelectorsConfigured, i, count);
  }
  if (continues) kpqPerfCollectStart();
}

void start_counters(const GpuDeviceControlCommand&) {
  const LockGuard lock(kpqWorkStateLock);
  kpqPerfCtrSessionStart();
  bool has_buffers = false;
  for_each_counter_source([&](u32, const GpuCounterSource& source) { has_buffers |= source.buffers != 0; });
  kpqStateArea->sampling = has_buffers;
  report(GpuEvent::kCountersStarted);
}

void stop_counters(const GpuDeviceControlCommand&) {
  report(GpuEvent::kCountersStopped, kpqStateArea->sampling);
  {
    const LockGuard lock(kpqWorkStateLock);
    // Otherwise work that begins meanwhile would start the counters again.
    kpqCounterSession.is_begun = false;
  }
  for_each_counter_buffer(kpqHALPerfCtrSourceSamplerStop);
  const LockGuard lock(kpqWorkStateLock);
  end_session();
}
