// Stores the altitudes and steps of the last seconds, from which climbed floors and heights are computed.
#pragma once
#include <optional>

#include "hub/motion/activity/records.h"
#include "hub/motion/maths/ring_buffer.h"

struct AltitudeSample {
  float metres = 0;  // relative to the first altitude that was measured
  u64 time = 0;
};

class StepCountHistory {
 public:
  struct StepTotal {
    u32 steps;
    u64 period_start;
  };

  void add(const StepRecord& record) { records_.push(record); }
  void clear() { records_.clear(); }
  u64 time() const { return records_.count() ? records_.newest().time : 0; }
  std::optional<StepTotal> stepsAt(u64 time) const;  // the total number of steps up to `time`

 private:
  QVRRingBuffer<StepRecord, 7> records_;
};

class ElevationHistory {
 public:
  // Adds the steps and the altitude of a step record. If either the steps or the altitudes have a gap, the track starts
  // again.
  void add(const StepRecord& record, AltitudeSample height);
  void clear() { *this = {}; }

  std::optional<float> elevationAt(u64 time) const;
  std::optional<StepCountHistory::StepTotal> stepsAt(u64 time) const { return steps_.stepsAt(time); }
  float max_altitude() const;  // the highest of the last four altitudes
  float min_altitude() const;

 private:
  void update_smoothed_altitude();

  QVRRingBuffer<AltitudeSample, 4> heights_;
  QVRRingBuffer<AltitudeSample, 5> smooth_;
  StepCountHistory steps_;
};
