// Averages the samples of an analog input over each frame of the display.
#pragma once
#include <algorithm>
#include <array>

#include "common/bytes.h"
#include "common/value_ring.h"

class FrameAverage {
 public:
  struct [[gnu::packed]] Frame {
    u64 start;
    s16 value;
  };
  static constexpr u32 kMaxFrames = 400;

  void begin() {
    count_ = 0;
    start_ = 0;
    samples_.clear();
  }

  // Adds a sample. Returns false if the frame has more samples than can be stored.
  bool add(u64 time, s16 value) {
    const bool has_room = !samples_.is_full() || samples_[0].time <= start_;
    samples_.push({time, value});
    return has_room;
  }

  // Stores the average of the last frame. Must be called at the start of a new frame.
  void end_frame(u64 time) {
    s32 sum = 0, count = 0;
    for (u32 i = 0; i < samples_.count(); ++i) {
      const Sample& sample = samples_[i];
      if (sample.time <= start_ || sample.time >= time) continue;
      sum += sample.value;
      ++count;
    }
    if (start_ && count && !is_full()) frames_[count_++] = {start_, static_cast<s16>(sum / count)};
    start_ = time;
  }

  bool is_full() const { return count_ == kMaxFrames; }
  u64 start() const { return start_; }
  std::span<const Frame> frames() const { return std::span(frames_).first(count_); }

 private:
  struct Sample {
    u64 time = 0;
    s16 value = 0;
  };

  ValueRing<Sample, 20> samples_;
  u64 start_ = 0;  // 0: no frame has started yet
  u32 count_ = 0;
  std::array<Frame, kMaxFrames> frames_{};
};
