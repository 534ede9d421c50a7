#include "sense/variants/second_generation/heart_rate/drossel/beat_quality.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr float kEpsilon = 1e-30f;

bool is_plausible_interval(float interval) { return interval > 4 && interval < 48; }
u32 beats_per_minute(float count, float sum) {
  return static_cast<u32>(60 * DrosselBeats::kSamplesPerSecond * count / sum + 0.5f);
}

// Copies the intervals of the last fifteen seconds to `sorted`, sorts them and returns their number.
u32 sort_recent_intervals(const BeatIntervals& newest_first, BeatIntervals& sorted) {
  sorted = {};
  u32 count = 0;
  for (float sum = 0;
       count < newest_first.size() && newest_first[count] > 0 && sum < DrosselBeats::kWindowSamples;
       ++count) {
    sorted[count] = newest_first[count];
    sum += sorted[count];
  }
  insertion_sort_f32(count, sorted.data());
  return count;
}

// Computes the heart rate from the middle part of the sorted intervals.
u32 estimate_heart_rate(std::span<const float> sorted) {
  constexpr u32 kMinRate = 30, kMaxRate = 192;
  const u32 count = static_cast<u32>(sorted.size()), first = 5 * count / 16 + 1, end = 22 * count / 32;
  float used = 0, sum = 0;
  for (u32 i = first; i < end; ++i) {
    if (!is_plausible_interval(sorted[i])) continue;
    ++used;
    sum += sorted[i];
  }
  return sum > 0 ? std::clamp(beats_per_minute(used, sum), kMinRate, kMaxRate) : 0;
}

s32 percentage_of_intervals_at_rate(std::span<const float> intervals, s32 heart_rate) {
  constexpr s32 kTolerance = 10, kEnough = 5;
  s32 possible = 0, same = 0;
  for (const float interval : intervals) {
    if (!is_plausible_interval(interval)) continue;
    ++possible;
    same += std::abs(static_cast<s32>(beats_per_minute(1, interval)) - heart_rate) < kTolerance;
  }
  if (!possible) return 0;
  const s32 percent = 100 * same / possible;
  return possible < kEnough ? percent * (20 * possible - 5) / 100 : percent;
}

float regularity_of(std::span<const float> peaks) {
  float even = 0, odd = 0;
  for (std::size_t i = 0; i + 1 < peaks.size(); i += 2) {
    even += peaks[i];
    odd += peaks[i + 1];
  }
  const float difference = std::abs(even / (odd + kEpsilon) - 1);
  return 1 / (1 + std::exp(-difference));
}
}  // namespace

void insertion_sort_f32(u32 count, float* list) {
  for (u32 i = 1; i < count; ++i)
    std::rotate(std::upper_bound(list, list + i, list[i]), list + i, list + i + 1);
}

float drossel_percentile(std::span<const float> sorted, float fraction) {
  const float position = static_cast<float>(sorted.size()) * fraction, nearest = std::round(position);
  const float weight = 0.5f + (position - nearest);  // weight of the entry after `nearest`
  const auto entry = [&](float number) {             // numbered from 1
    const float last = static_cast<float>(sorted.size());
    return sorted[static_cast<u32>(std::clamp(number, 1.f, last)) - 1];
  };
  return (1 - weight) * entry(nearest) + weight * entry(nearest + 1);
}

std::optional<BeatQuality> evaluate_beats(const DrosselBeats& beats, BeatIntervals& sorted) {
  const u32 count = sort_recent_intervals(beats.intervals(), sorted);
  const std::span<const float> intervals = std::span(sorted).first(count);
  const u32 heart_rate = estimate_heart_rate(intervals);
  if (!heart_rate) return std::nullopt;

  auto peaks = beats.peaks();
  const float regularity = regularity_of(std::span(peaks).first(count));
  insertion_sort_f32(count, peaks.data());
  const float low = drossel_percentile(std::span(peaks).first(count), 0.25f),
              high = drossel_percentile(std::span(peaks).first(count), 0.75f);
  const float spread = (high - low) / (high + low + kEpsilon);
  return BeatQuality{
      .heart_rate = heart_rate,
      .confidence = percentage_of_intervals_at_rate(intervals, static_cast<s32>(heart_rate)),
      .regularity = regularity,
      .spread = spread,
      .score = std::min(0.1f * spread + 0.55f - regularity, (regularity - 0.65f) / -0.36f - spread)};
}
