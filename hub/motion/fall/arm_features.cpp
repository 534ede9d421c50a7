#include "hub/motion/fall/arm_features.h"

#include "hub/motion/maths/eigen.h"
#include "hub/motion/maths/order.h"

#pragma GCC diagnostic ignored "-Wframe-larger-than="  // the motion run loop's stack is large enough

void ArmFeatures::add(const LowRateDeviceMotionSample& entry, const QVRMatrix3& to_reference, float sign) {
  const Vector3 forearm = to_reference.column(0);
  attitudes_.push({entry.attitude, entry.time});
  verticals_.push(dot(to_reference.row(2), entry.user_acceleration));
  const float level = std::sqrt(forearm.x * forearm.x + forearm.y * forearm.y);
  tilts_.push({entry.time, sign * std::atan2(forearm.z, level) * kDegreesPerRadian});

  const Vector3 pointing{sign * forearm.x, sign * forearm.y, forearm.z}, moved = pointing - last_forearm_;
  const Vector3 direction = moved / (vec3Norm(moved) + 2.2204e-16f);
  turns_.push(angle_between(direction, last_direction_));
  last_forearm_ = pointing;
  last_direction_ = direction;
}

void ArmFeatures::fill_features(FallImpactRecord& impact, float fast_stop) const {
  constexpr u64 kSoon = 300'000, kGracePeriod = 600'000, kThen = 800'000, kLast = 1'800'000;
  const u64 peak = impact.peakTimestamp, now = attitudes_.newest().time;
  if (!peak || peak + kSoon >= now) return;
  if (impact.axis_turn == 0 && attitudes_.count() >= 160) fill_axis_features(impact);
  if (peak + kGracePeriod >= now) return;
  if (impact.stop == kNotComputedValue) impact.stop = verticals_.minFrom(0);
  if (impact.fast_stop == kNotComputedValue) impact.fast_stop = fast_stop;
  if (!impact.has_tilt()) fill_tilt_features(tilts_, impact);
  if (impact.turning == 0 && peak + kThen < now)
    impact.turning = turns_.sum(0, turns_.count()) * kDegreesPerRadian;
  if (impact.down_spread == kNotComputedValue && peak + kLast < now && attitudes_.count() >= 380)
    fill_spread_features(impact);
}

// Finds the axis about which the forearm turned. This is the direction in which the forearm moved least.
void ArmFeatures::fill_axis_features(FallImpactRecord& impact) const {
  constexpr u64 kAround = 300'000;
  constexpr u32 kNewest = 160, kMax = 60;
  Vector3 pointings[kMax];
  u32 count = 0;
  QVRMatrix3 sum;
  for (u32 i = attitudes_.count() - kNewest; i < attitudes_.count() && count < kMax; ++i) {
    const Attitude& at = attitudes_.at(i);
    if (at.time + kAround < impact.peakTimestamp || at.time > impact.peakTimestamp + kAround) continue;
    const Vector3 forearm = at.forearm_direction();
    pointings[count++] = forearm;
    sum = sum + mat3Outer(forearm, forearm);
  }
  const Vector3 axis = eigenSym3Signed(sum).vectors[2];
  const auto across = [&](Vector3 v) {
    const Vector3 part = v - dot(axis, v) * axis;
    return part == Vector3() ? part : vec3Normalize(part);
  };
  float turned = 0;
  for (u32 i = 1; i < count; ++i)
    turned += std::asin(
        std::clamp(dot(axis, vec3Cross(across(pointings[i - 1]), across(pointings[i]))), -1.f, 1.f));
  impact.axis_tilt = std::acos(std::min(std::fabs(axis.z), 1.f)) * kDegreesPerRadian;
  impact.axis_turn = turned * kDegreesPerRadian;
}

void ArmFeatures::fill_spread_features(FallImpactRecord& impact) const {
  constexpr u32 kNewest = 380;
  const u32 from = attitudes_.count() - kNewest;
  const auto spread = [&](Vector3 (Attitude::*part)() const) {
    Vector3 sum;
    float squares = 0;
    for (u32 i = from; i < attitudes_.count(); ++i) {
      const Vector3 v = (attitudes_.at(i).*part)();
      sum += v;
      squares += dot(v, v);
    }
    const Vector3 mean = sum / kNewest;
    return squares / kNewest - dot(mean, mean);
  };
  impact.down_spread = spread(&Attitude::down_direction);
  impact.arm_spread = spread(&Attitude::forearm_direction);
  impact.sideways_turn = sideways_turn(from);
  impact.fastest_turn = fastest_turn(from);
}

float ArmFeatures::sideways_turn(u32 from) const {
  float values[380];
  const u32 n = attitudes_.count() - from;
  for (u32 i = 0; i < n; ++i) values[i] = std::fabs(attitudes_.at(from + i).down_direction().y);
  std::nth_element(values, values + n / 2, values + n);
  return (*std::max_element(values, values + n / 2) + values[n / 2]) / 2;
}

// Returns the fastest rotation within an eighth of a second. Only attitudes that differ by at least three degrees are
// compared.
float ArmFeatures::fastest_turn(u32 from) const {
  constexpr float kDifferent = 0.9986295f;  // cosine of three degrees
  constexpr u64 kWithin = 120'000;
  struct DownDirection {
    Vector3 axis;
    u64 time;
  };
  QVRRingBuffer<DownDirection, 13> kept;
  float least = 1;
  for (u32 i = from; i < attitudes_.count(); ++i) {
    const DownDirection now{attitudes_.at(i).down_direction(), attitudes_.at(i).time};
    if (kept.count() && dot(now.axis, kept.newest().axis) > kDifferent) continue;
    kept.push(now);
    for (u32 k = kept.count() - 1; k-- > 0 && kept.at(k).time + kWithin >= now.time;)
      least = std::min(least, dot(now.axis, kept.at(k).axis));
  }
  return std::acos(std::max(least, -1.f)) * kDegreesPerRadian;
}
