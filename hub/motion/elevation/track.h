// The way up and down of the last seconds, with the steps taken on it.
#pragma once
#include <optional>

#include "hub/motion/activity/records.h"
#include "hub/motion/maths/ring_buffer.h"

struct Height {
  float metres = 0;  // since the start, whatever the sea does
  u64 time = 0;
};

class StepTrack {
 public:
  struct Then {
    u32 steps;
    u64 period_start;
  };

  void add(const StepRecord& record) { records_.push(record); }
  void clear() { records_.clear(); }
  u64 time() const { return records_.count() ? records_.newest().time : 0; }
  std::optional<Then> stepsAt(u64 time) const;  // all that had been taken until then

 private:
  QVRRingBuffer<StepRecord, 7> records_;
};

class ElevationTrack {
 public:
  // Both once for each step record. If one of them stands still, the track begins anew.
  void add(const StepRecord& record, Height height);
  void clear() { *this = {}; }

  std::optional<float> elevationAt(u64 time) const;
  std::optional<StepTrack::Then> stepsAt(u64 time) const { return steps_.stepsAt(time); }
  float highest() const;  // of the last four
  float lowest() const;

 private:
  void smooth();

  QVRRingBuffer<Height, 4> heights_;
  QVRRingBuffer<Height, 5> smooth_;
  StepTrack steps_;
};
