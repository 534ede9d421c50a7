#include "gpu/reports/messages.h"

#include "gpu/reports/host_ring.h"

void post_message(const GpuMessage& message) {
  const RingWriteLock turn;
  const HostRing<GpuMessage>& ring = kpqShared.messages;
  const u32 write = ring.control->write % kGpuMessageRingEntryCount,
            next = (write + 1) % kGpuMessageRingEntryCount;
  while (static_cast<volatile GpuRing*>(ring.control)->read == next) {
  }
  ring.records[write] = message;
  publish(*ring.control, next);
  notify_host();
}
