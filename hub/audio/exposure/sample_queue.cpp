#include "hub/audio/exposure/sample_queue.h"

#include <cstring>

IoStatus SampleQueue::post(std::span<const std::byte> samples, bool is_disturbed) {
  if (samples.size() > kMaxSize) return IoStatus::bad_argument;
  if (getPendingCount() == kMaxPackets) return IoStatus::no_resources;
  Packet& packet = packets_[posted_ % kMaxPackets];
  packet.size = static_cast<u32>(samples.size());
  packet.is_disturbed = is_disturbed;
  std::memcpy(packet.samples.data(), samples.data(), samples.size());
  __atomic_store_n(&posted_, posted_ + 1, __ATOMIC_RELEASE);
  arrived_.signal();
  return IoStatus::ok;
}

u32 SampleQueue::getPendingCount() const {
  return __atomic_load_n(&posted_, __ATOMIC_ACQUIRE) - __atomic_load_n(&taken_, __ATOMIC_ACQUIRE);
}

u32 SampleQueue::pending_bytes() const {
  u32 bytes = 0;
  for (u32 i = __atomic_load_n(&taken_, __ATOMIC_ACQUIRE); i != __atomic_load_n(&posted_, __ATOMIC_ACQUIRE);
       ++i)
    bytes += packets_[i % kMaxPackets].size;
  return bytes;
}
