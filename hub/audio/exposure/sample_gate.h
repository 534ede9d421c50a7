// Samples on their way from the audio run loop to the one that measures them. Who posts never waits.
#pragma once
#include <array>
#include <span>

#include "common/io_status.h"

class SampleGate {
 public:
  static constexpr u32 kLargest = 1152;  // bytes

  IoStatus post(std::span<const std::byte> samples, bool is_disturbed);  // no resources: it is full
  u32 getPendingCount() const;                                           // packets
  u32 pending_bytes() const;

  // On the other side: all that there are, in order.
  template <typename Action>
  void take_all(Action action) {
    for (; getPendingCount(); __atomic_store_n(&taken_, taken_ + 1, __ATOMIC_RELEASE)) {
      const Packet& packet = packets_[taken_ % kPackets];
      action(std::span(packet.samples).first(packet.size / sizeof(s16)), packet.is_disturbed);
    }
  }

 private:
  static constexpr u32 kPackets = 8;
  struct Packet {
    u32 size;
    bool is_disturbed;
    std::array<s16, kLargest / sizeof(s16)> samples;
  };

  std::array<Packet, kPackets> packets_{};
  u32 posted_ = 0, taken_ = 0;
};
