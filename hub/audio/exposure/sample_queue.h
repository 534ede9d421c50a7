// A queue that passes samples from the audio run loop to the run loop that measures the loudness. post() never waits.
#pragma once
#include <array>
#include <span>

#include "common/io_status.h"
#include "hub/framework/run_loops/run_loop.h"

class SampleQueue {
 public:
  static constexpr u32 kMaxSize = 1152;  // in bytes

  // Stack size and priority of the receiving thread, whose handler is called when there are samples.
  static constexpr u32 getStackSize() { return 6144; }
  static constexpr u32 getPriority() { return 13; }
  template <auto function, typename Context>
  void setHandler(Context* context, RunLoop& run_loop) {
    arrived_.init<function>(context);
    run_loop.addEventSource(arrived_);
  }

  // Returns `no_resources` if the queue is full.
  IoStatus post(std::span<const std::byte> samples, bool is_disturbed);
  u32 getPendingCount() const;  // in packets
  u32 pending_bytes() const;

  // Calls the action for all waiting packets in order. Must only be called by the receiving thread.
  template <typename Action>
  void process_packets(Action action) {
    for (; getPendingCount(); __atomic_store_n(&taken_, taken_ + 1, __ATOMIC_RELEASE)) {
      const Packet& packet = packets_[taken_ % kMaxPackets];
      action(std::span(packet.samples).first(packet.size / sizeof(s16)), packet.is_disturbed);
    }
  }

 private:
  static constexpr u32 kMaxPackets = 8;
  struct Packet {
    u32 size;
    bool is_disturbed;
    std::array<s16, kMaxSize / sizeof(s16)> samples;
  };

  RunLoopEventSource arrived_{};
  std::array<Packet, kMaxPackets> packets_{};
  u32 posted_ = 0, taken_ = 0;
};
