// Divides a sequence of speeds into segments of constant speed, with a penalty for each segment.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

class SpeedSegmentation {
 public:
  static constexpr u32 kMaxSpeedCount = 300, kMaxBoundaryCount = 37;

  // Returns the boundaries between the segments, the latest boundary first.
  std::span<const u16> find(std::span<const float> speeds);

 private:
  void compute_costs(std::span<const float> speeds, u32 first);
  float compute_penalty(std::span<const float> speeds) const;
  void compute_best_segment_start(u32 end, float penalty);

  // The best partition of the speeds up to each index: `best_` is its cost, and `back_` the start of its last segment.
  std::array<float, kMaxSpeedCount + 1> best_{};
  std::array<u16, kMaxSpeedCount + 1> back_{};
  std::array<float, kMaxSpeedCount> cost_{};      // cost of the segment from each index to the current end
  std::array<u16, kMaxSpeedCount> candidates_{};  // possible starts of the last segment
  u32 candidate_count_ = 0;
  std::array<u16, kMaxBoundaryCount> boundaries_{};
};
