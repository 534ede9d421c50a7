#include "hub/motion/fall/impact_finder.h"

constexpr float kAntiAliasNumerator[] = {0.029954582f, 0.059909165f, 0.029954582f};
constexpr float kAntiAliasDenominator[] = {1, -1.4542435f, 0.57406193f};
constinit const QVRIIRCoefficients ImpactFinder::kAntiAliasFilter = {kAntiAliasNumerator,
                                                                     kAntiAliasDenominator, 2};

std::optional<FallImpactRecord> ImpactFinder::add(std::span<const AccelerometerSample, kBatchSize> batch) {
  constexpr u32 kCheckEvery = kSampleRate / 10;
  constexpr float kMinStep = 6.25f, kMinPeak = 16;  // `kMinStep` in squared g; `kMinPeak` in g
  for (const auto& [acceleration, time] : batch) {
    verticals_.push(vertical_component(anti_alias_.filter(acceleration), time));
    samples_.push(acceleration);
  }
  const u64 now = batch.back().time;
  batch_times_.push(now);
  since_check_ += kBatchSize;
  if (!samples_.is_full() || since_check_ < kCheckEvery) return {};
  since_check_ = 0;
  decelerations_.push({now, verticals_.minFrom(0)});

  const float step = max_squared_acceleration_change();
  if (step < kMinStep) return {};
  FallImpactRecord impact;
  for (u32 i = 0; i < samples_.count(); ++i)
    for (u32 axis = 0; axis < 3; ++axis) impact.fast[axis].add(samples_.at(i)[axis]);
  if (!(impact.peakMagnitude() > kMinPeak)) return {};
  impact.impactTimestamp = now;
  impact.peakJerk = std::sqrt(step) * kSampleRate;
  return impact;
}

float ImpactFinder::vertical_component(Vector3 smooth, u64 time) const {
  Attitude attitude;
  for (u32 i = 0; i < attitudes_.count(); ++i)
    if (attitudes_.at(i).time <= time) attitude = attitudes_.at(i);
  return dot(attitude.up, smooth - attitude.down);
}

float ImpactFinder::max_squared_acceleration_change() const {
  float most = 0;
  for (u32 i = 1; i < samples_.count(); ++i) {
    const Vector3 step = samples_.at(i) - samples_.at(i - 1);
    most = std::max(most, dot(step, step));
  }
  return most;
}

void ImpactFinder::discard_decelerations(u64 before) {
  while (decelerations_.count() && decelerations_.at(0).time < before) decelerations_.drop_oldest();
}

float ImpactFinder::peak_deceleration() const {
  float least = kNotComputedValue;
  for (u32 i = 0; i < decelerations_.count(); ++i) least = std::min(least, decelerations_.at(i).least);
  return least;
}
