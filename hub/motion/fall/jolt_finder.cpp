#include "hub/motion/fall/jolt_finder.h"

#include "hub/motion/core/log.h"
#include "hub/motion/fall/jolts.h"

void JoltFinder::add(std::span<const AccelerometerSample, kBatchSize> samples, float min_jerk) {
  for (const AccelerometerSample& sample : samples) {
    history_.push(sample);
    newest_.push(sample.acceleration);
    rest_.add(sample.acceleration, sample.time, min_jerk);
    peaks_.add(vec3Norm(sample.acceleration), sample.time, impacts_.peaks);
    if (is_ready()) detect_jolt(history_.count() - 2);
  }
}

u32 JoltFinder::nearest_sample(u64 time) const {
  u32 first = 0, last = history_.count() - 1;  // binary search: the times are in ascending order
  while (first < last) {
    const u32 middle = (first + last) / 2;
    if (history_.at(middle).time < time)
      first = middle + 1;
    else
      last = middle;
  }
  return first && time - history_.at(first - 1).time <= history_.at(first).time - time ? first - 1 : first;
}

void JoltFinder::set_peak_time(FallImpactRecord& impact) const {
  constexpr u8 kLost = 255;
  constexpr u32 kBefore = 19;
  const u64 time = impact.impactTimestamp, oldest = history_.at(0).time, newest = history_.newest().time;
  if (impact.peakTimestamp || impact.orientationClass == kLost || time > newest) return;
  if (time < oldest) {
    QVR_LOG("HZ impact ts %llu not in buffer %llu-%llu", time, oldest, newest);
    impact.orientationClass = kLost;
    return;
  }
  const u32 index = nearest_sample(time);
  float highest = -1;
  for (u32 i = index - std::min(index, kBefore); i <= index; ++i) {
    const float magnitude = vec3Norm(history_.at(i).acceleration);
    if (magnitude <= highest) continue;
    highest = magnitude;
    impact.peakTimestamp = history_.at(i).time;
  }
}

bool JoltFinder::is_still() const {
  const Vector3 variance = newest_.variance();
  return std::fabs(vec3Norm(newest_.mean()) - 1) < 0.12f &&
         std::max({variance.x, variance.y, variance.z}) < 0.04f;
}

void JoltFinder::fill_features(FallImpactRecord& impact) const {
  constexpr u64 kSoon = 300'000, kGracePeriod = 800'000;
  constexpr u32 kChangeCount = 120, kLast = 20;
  const u64 peak = impact.peakTimestamp, now = history_.newest().time;
  if (!peak || impact.unrest != 0 || peak + kSoon >= now) return;
  if (peak + kGracePeriod >= now && !is_still()) return;

  const u32 first = history_.count() - 1 - kLast - kChangeCount;
  float changes[kChangeCount], sum = 0;
  for (u32 i = 0; i < kChangeCount; ++i) {
    changes[i] =
        difference_magnitude(history_.at(first + i).acceleration, history_.at(first + i + 1).acceleration);
    sum += changes[i];
  }
  const u32 index = std::max(nearest_sample(peak), first) - first;
  float around = 0;
  for (u32 i = index - std::min(index, 4u); i < std::min(index + 6, kChangeCount); ++i) around += changes[i];

  impact.jolts = sum;
  impact.unrest = sum - around;
  impact.evenness = evenness_of(changes);
  impact.rhythm = min_autocorrelation(changes);
  impact.spread = relative_deviation(changes);
}

bool JoltFinder::was_active_before(u64 impact) const {
  constexpr u64 kFrom = 30'000'000, kUntil = 15'000'000;
  return rest_.was_active(impact - std::min(impact, kFrom), impact - std::min(impact, kUntil));
}

// Detects a jolt: a change between two consecutive samples that is larger than all changes around it.
void JoltFinder::detect_jolt(u32 index) {
  constexpr float kMinJump = 5;
  constexpr u32 kBehind = 49;
  const float jump =
      difference_magnitude(history_.at(index).acceleration, history_.at(index + 1).acceleration);
  if (jump > kMinJump && jump >= candidate_.jump)
    candidate_ = {history_.at(index).time, jump, kBehind};
  else if (candidate_.countdown && --candidate_.countdown == 0)
    classify_jolt();
}

void JoltFinder::classify_jolt() {
  constexpr u32 kChangeCount = 100;
  const u32 first = history_.count() - 1 - kChangeCount;
  float changes[kChangeCount];
  u32 hardest = 0;
  for (u32 i = 0; i < kChangeCount; ++i) {
    changes[i] =
        difference_magnitude(history_.at(first + i).acceleration, history_.at(first + i + 1).acceleration);
    if (changes[i] > changes[hardest]) hardest = i;
  }
  if (evenness_of(changes) < 0.47f && min_autocorrelation(changes) < 0.15f)
    impacts_.jolts.push({candidate_.time, history_.at(first + hardest).time, changes[hardest]});
  candidate_ = {};
}
