// A queue in which frames wait for the movement data of their time. Frames are built and read in place.
#pragma once
#include <algorithm>

#include "common/saturating.h"
#include "sense/optical/motion_track.h"

struct FrameQueueStatistics {
  SaturatingCounter dropped, late_motion, missing_motion;
  u32 max_waiting;
  u32 reserved[5];
};
static_assert(sizeof(FrameQueueStatistics) == 36);

template <typename Frame, u32 capacity>
class FrameQueue {
 public:
  Frame& next() { return frames_[(first_ + waiting_) % kFrameCount]; }

  void add() {
    if (waiting_ == capacity) {
      ++statistics.dropped;  // the next frame overwrites this one
      return;
    }
    ++waiting_;
    statistics.max_waiting = std::max(statistics.max_waiting, waiting_);
  }

  // Passes on the frames whose movement data has arrived; without `needs_motion` or `may_wait`, all frames. Movement data
  // that a frame may not wait for is replaced by the latest sample, with the status kMotionMissing.
  template <typename Function>
  void release(bool needs_motion, bool may_wait, Function function) {
    for (; waiting_; --waiting_) {
      Frame& frame = frames_[first_];
      MotionSample motion{.status = kMotionNotRequested};
      if (needs_motion && !find_motion(frame.sample_section.time, may_wait, motion)) return;
      function(frame, motion);
      first_ = (first_ + 1) % kFrameCount;
    }
  }

  void clear() { waiting_ = 0; }

  FrameQueueStatistics statistics{};

 private:
  static constexpr u32 kFrameCount = capacity + 1;  // including the frame that is being built

  bool find_motion(u64 time, bool may_wait, MotionSample& motion) {
    const MotionLookupResult found = motion_at(time, &motion);
    const bool is_late = may_wait && found == MotionLookupResult::pending;
    if (is_late && waiting_ < capacity) return false;
    if (is_late) ++statistics.late_motion;
    if (found == MotionLookupResult::missing) ++statistics.missing_motion;
    motion.status = found == MotionLookupResult::available ? kMotionValid : kMotionMissing;
    return true;
  }

  Frame frames_[kFrameCount];
  u32 first_ = 0, waiting_ = 0;
};
