// State of a sequencer's channel: buffers, current operation, and error counters.
#pragma once
#include <array>

#include "hub/buses/scm_controller.h"

// Memory that a sequencer accesses directly: supplied by the channel's user, or allocated from the heap.
class ChannelBuffer {
 public:
  ChannelBuffer() = default;
  ChannelBuffer(const ChannelBuffer&) = delete;
  ~ChannelBuffer() { release(); }

  void set_memory(std::span<std::byte> memory);  // without memory, the heap is used again
  // Returns the buffer, filled with 0xCC and cleaned from the cache. Stops the image if there is not enough memory.
  std::span<u32> reserve(u64 bytes);
  void release();

  std::span<u32> words() const { return words_; }

 private:
  std::span<std::byte> supplied_;
  std::span<u32> words_;
};

// Error counters by status, for the analysis of memory dumps. Each counter stops at 255.
class FailureCounts {
 public:
  static constexpr KSQ_status kCountedStatuses[] = {
      KSQ_ST_INVALID,   KSQ_ST_MISALIGNED, KSQ_ST_BUSY, KSQ_ST_NOT_READY, KSQ_ST_UNKNOWN_STATE,
      KSQ_ST_BAD_STATE, KSQ_ST_NOT_FOUND,  KSQ_ST_FULL, KSQ_ST_TIMED_OUT, KSQ_ST_CHANNEL_FAILED,
  };
  void count(KSQ_status status);
  u8 all() const { return all_; }
  // Statuses that are not in kCountedStatuses share a counter.
  u8 of(KSQ_status status) const { return counts_[index_of(status)]; }

 private:
  static std::size_t index_of(KSQ_status status);

  u8 all_ = 0;
  std::array<u8, std::size(kCountedStatuses) + 1> counts_{};
};

struct SCMChannelState {
  enum Mode : u8 { kIdle = 0, kOneShot = 1, kTimedRing = 2, kTimed = 3, kTriggered = 4 };
  struct Snapshot {
    std::array<std::byte, 16> sequence;  // beginning of the failed sequence
    u64 time;
  };
  struct Recovery {
    u64 start, end;
  };

  void recordError(KSQ_status status, HMXSequence sequence);

  u32 transmit_unit = 4, receive_unit = 1;  // sizes of the words sent and received, in bytes
  bool is_configured = false;

  Mode mode = kIdle;
  bool is_enabled = false;  // whether the user has enabled the channel
  ChannelBuffer program, results;
  u32 frames = 0, frame_units = 0;
  u32 collected = 1;  // number of frames before the completion is called
  u32 trigger = 0;
  u32 period = 0;  // in microseconds
  HMXCompletionCallback completion;

  volatile bool needs_recovery = false;
  Recovery recoveries[2]{};
  u8 next_recovery = 0;

  FailureCounts failures;
  Snapshot snapshots[2]{};
  u8 next_snapshot = 0;
  u32 fetches = 0;
  std::array<u32, 16> last_frame{};
};
