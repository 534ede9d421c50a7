#include "hub/audio/exposure/sample_gate.h"

#include <cstring>

IoStatus SampleGate::post(std::span<const std::byte> samples, bool is_disturbed) {
  if (samples.size() > kMaxSize) return IoStatus::bad_argument;
  if (getPendingCount() == kPackets) return IoStatus::no_resources;
  Packet& packet = packets_[posted_ % kPackets];
  packet.size = static_cast<u32>(samples.size());
  packet.is_disturbed = is_disturbed;
  std::memcpy(packet.samples.data(), samples.data(), samples.size());
  __atomic_store_n(&posted_, posted_ + 1, __ATOMIC_RELEASE);
  arrived_.signal();
  return IoStatus::ok;
}

u32 SampleGate::getPendingCount() const {
  return __atomic_load_n(&posted_, __ATOMIC_ACQUIRE) - __atomic_load_n(&taken_, __ATOMIC_ACQUIRE);
}

u32 SampleGate::pending_bytes() const {
  u32 bytes = 0;
  for (u32 i = __atomic_load_n(&taken_, __ATOMIC_ACQUIRE); i != __atomic_load_n(&posted_, __ATOMIC_ACQUIRE);
       ++i)
    bytes += packets_[i % kPackets].size;
  return bytes;
}
