#include "gpu/reports/event_ring.h"

#include "gpu/reports/host_ring.h"
#include "kernel/time/timer.h"

namespace {
constexpr u64 kRingSpaceTimeout = 72'000;  // how long a thread waits for free entries, in ticks

RingDoorbellLimiter event_doorbell;
struct {
  u32 count;
  u64 since;
} lost;

constexpr u32 next_index(u32 index) { return (index + 1) % kGpuEventRingEntryCount; }

u32 free_entry_count(const HostRing<GpuEventRecord>& ring) {
  const volatile GpuRing& control = *ring.control;
  return (control.read - next_index(control.write)) % kGpuEventRingEntryCount;
}

void append(const HostRing<GpuEventRecord>& ring, u32 code, u32 argument, const u64 (&arguments)[4]) {
  GpuRing& control = *ring.control;
  GpuEventRecord& record = ring.records[control.write % kGpuEventRingEntryCount];
  record.kind = GpuEventRecord::kKind;
  record.time = now();
  for (u32 i = 0; i < 4; ++i) record.arguments[i] = arguments[i];
  record.code_and_context = code | current_log_source() << 24;
  record.argument = argument;
  publish(control, next_index(control.write));
}

bool wait_for_space(const HostRing<GpuEventRecord>& ring, u32 needed) {
  notify_host();
  if (lost.count) return false;
  for (const u64 start = now(); now() - start < kRingSpaceTimeout;)
    if (free_entry_count(ring) >= needed) return true;
  return false;
}

// Rings the host's doorbell only if the ring is half full or the GPU is switched off. Otherwise the host polls the
// ring.
void notify_if_urgent(const GpuRing& ring, u32 code, u64 argument_0) {
  const u32 read = ring.read;
  const bool is_power_off =
      (code & ~1u) == static_cast<u32>(GpuEvent::kPerformanceStateChanged) && argument_0 == 0;
  const bool is_half_full = !((read - ring.write) & kGpuEventRingEntryCount / 2);
  event_doorbell.notify_if_needed(is_power_off || is_half_full, read);
}
}  // namespace

void kpqEventRingPost(u32 code, u32 argument, u64 argument_0, u64 argument_1, u64 argument_2,
                      u64 argument_3) {
  const RingWriteLock turn;
  if (!turn) return;
  const HostRing<GpuEventRecord>& ring = kpqShared.events;
  const u32 needed = lost.count ? 2 : 1;
  if (free_entry_count(ring) < needed) {
    if (!turn.may_wait()) return;
    if (!wait_for_space(ring, needed)) {
      if (lost.count++ == 0) lost.since = now();
      return;
    }
  }
  append(ring, code, argument, {argument_0, argument_1, argument_2, argument_3});
  if (lost.count) {
    append(ring, static_cast<u32>(GpuEvent::kEventsLost), 0, {lost.count, now() - lost.since, 0, 0});
    lost = {};
  }
  notify_if_urgent(*ring.control, code, argument_0);
}
