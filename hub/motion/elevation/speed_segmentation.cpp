#include "hub/motion/elevation/speed_segmentation.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {
constexpr float kMaxCost = std::numeric_limits<float>::max();
constexpr u16 kNoPredecessor = 0xFFFF;
constexpr u32 kMinSegmentLength = 8;

// Computes the sum of the squared deviations from the mean, updated with each added speed.
struct SquaredDeviation {
  float sum = 0, squares = 0, count = 0;

  float add(float speed) {
    sum += speed;
    squares += speed * speed;
    const float mean = sum / ++count;
    return squares - count * mean * mean;
  }
};
}  // namespace

void SpeedSegmentation::compute_costs(std::span<const float> speeds, u32 first) {
  SquaredDeviation deviation;
  for (u64 i = speeds.size(); i-- > first;) cost_[i] = deviation.add(speeds[i]);
}

float SpeedSegmentation::compute_penalty(std::span<const float> speeds) const {
  SquaredDeviation deviation;
  float all = 0;
  for (u64 i = speeds.size(); i-- > 0;) all = deviation.add(std::fabs(speeds[i]));
  return std::clamp(7.5f * all / static_cast<float>(speeds.size()), 0.2f, 4.2f);
}

std::span<const u16> SpeedSegmentation::find(std::span<const float> speeds) {
  const u32 n = static_cast<u32>(speeds.size());
  if (n <= kMinSegmentLength) return {};
  const float penalty = compute_penalty(speeds);
  best_.fill(kMaxCost);
  back_.fill(kNoPredecessor);
  best_[0] = -penalty;
  candidate_count_ = 0;
  for (u32 end = kMinSegmentLength; end < n; ++end) {
    candidates_[candidate_count_++] = static_cast<u16>(end - kMinSegmentLength);
    compute_costs(speeds.first(end), candidates_[0]);
    compute_best_segment_start(end, penalty);
  }
  u32 count = 0;
  for (u32 k = back_[n]; k != kNoPredecessor && k >= 1 && count < kMaxBoundaryCount; k = back_[k])
    boundaries_[count++] = static_cast<u16>(k);
  return std::span(boundaries_).first(count);
}

// Chooses the best start of the last segment. Removes start positions whose cost already exceeds the lowest cost,
// because they cannot become better.
void SpeedSegmentation::compute_best_segment_start(u32 end, float penalty) {
  float& best = best_[end + 1];
  const auto candidates = std::span(candidates_).first(candidate_count_);
  for (const u16 start : candidates)
    if (const float cost = best_[start] + cost_[start] + penalty; cost < best) {
      best = cost;
      back_[end + 1] = start;
    }
  const auto worse = [&](u16 start) { return best_[start] + cost_[start] > best; };
  candidate_count_ -= static_cast<u32>(std::ranges::remove_if(candidates, worse).size());
}
