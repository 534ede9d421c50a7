// An impact and its features. The whole record is sent to the host.
#pragma once
#include <cmath>
#include <limits>

#include "hub/motion/maths/vector.h"

constexpr float kNotComputedValue =
    std::numeric_limits<float>::max();  // the feature has not been computed yet
constexpr float kUnknownDistance = std::numeric_limits<float>::lowest();

enum class FallAlert : u8 { none, sent, cancelled, simulated };
enum FallDetectionMode : u8 {
  kOnFoot = 1,
  kWalkingWorkout = 2,
  kCyclingMode = 3,
  kStudyMode = 4,
  kOtherWorkout = 255
};

struct [[gnu::packed]] AxisRange {
  float least = kNotComputedValue, most = -kNotComputedValue;

  void add(float value) {
    least = std::fmin(least, value);
    most = std::fmax(most, value);
  }
  float peak() const { return std::fmax(std::fabs(least), std::fabs(most)); }
};

struct [[gnu::packed]] FallImpactRecord {
  u16 id = 0;
  u8 updateIndex = 0;  // number of earlier reports of this impact
  u8 wristSign = 0;    // 1: the x axis points to the elbow, 255: to the hand
  u64 sentAt = 0;      // all times are in microseconds
  u8 userRecordByte = 0;
  FallAlert alertStatus = FallAlert::none;
  u8 orientationClass = 0;  // a FallKind plus 1; 255: the samples around the impact were lost
  u8 isFall = 0, isNearFall = 0;
  u8 alertSent = 0;
  u8 simulatedEvent = 0;

  u64 impactTimestamp = 0;
  AxisRange fast[3];                    // from the samples of the fast accelerometer
  float peakJerk = -kNotComputedValue;  // in g a second
  u64 peakTimestamp = 0;  // when the normal accelerometer, at 100 samples a second, measured the peak

  // The following features describe the movement of the arm. Angles are in degrees.
  float unrest = 0;  // changes between samples around the impact, without the impact itself, in g
  float stop = kNotComputedValue, fast_stop = kNotComputedValue;  // deceleration on the ground in g; negative
  float tilt_before = 0, tilt_after = 0;  // how far the arm turned up before and after the impact
  float max_before = 0, max_after = 0;
  float turning = 0;  // total rotation in degrees
  float score = 0;
  float tilt_at_impact = 0;
  // Tilt of the axis about which the arm turned, and the angle of that turn.
  float axis_tilt = 0, axis_turn = 0;
  // Changes between the accelerometer's samples (see jolt_finder.cpp), followed by features of the arm's movement (see
  // arm_features.cpp).
  float jolts = 0, evenness = 0, rhythm = 0, spread = 0;
  float down_spread = kNotComputedValue, arm_spread = kNotComputedValue, sideways_turn = kNotComputedValue,
        fastest_turn = kNotComputedValue;

  float fallDistance = kUnknownDistance;  // in metres
  u8 activeBefore = 1;
  u8 stages = 0;
  u8 operatingMode = 0;
  u8 reserved[6]{};

  enum ProcessedBy : u8 { kGeneralStateMachine = 2, kCyclingStateMachine = 4 };  // bits of `stages`

  bool has_tilt() const { return tilt_before != 0 || tilt_after != 0 || max_before != 0 || max_after != 0; }
  bool is_complete() const {
    return unrest != 0 && stop != kNotComputedValue && fast_stop != kNotComputedValue && has_tilt() &&
           turning != 0 && down_spread != kNotComputedValue;
  }
  float peakMagnitude() const { return vec3Norm({fast[0].peak(), fast[1].peak(), fast[2].peak()}); }
};
static_assert(sizeof(FallImpactRecord) == 156);
static_assert(offsetof(FallImpactRecord, peakJerk) == 51 && offsetof(FallImpactRecord, unrest) == 63);
static_assert(offsetof(FallImpactRecord, score) == 95 && offsetof(FallImpactRecord, tilt_at_impact) == 99);
static_assert(offsetof(FallImpactRecord, down_spread) == 127 &&
              offsetof(FallImpactRecord, fallDistance) == 143);

// Returns the index of the histogram's bin that contains `value`. The last bin has no upper limit.
inline u32 histogram_bin(float value, float start, float step, u32 bins) {
  u32 bin = 0;
  while (bin + 1 < bins && start + step * static_cast<float>(bin) <= value) ++bin;
  return bin;
}
