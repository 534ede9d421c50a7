#include "soc/hub/movements.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace soc {
namespace {
using Pose = Wrist::Pose;
using MovementPhase = Wrist::MovementPhase;
constexpr double kPi = std::numbers::pi;

// Returns a smooth transition from 0 to 1 without acceleration at its ends.
double smooth_step(double part) {
  const double u = std::clamp(part, 0.0, 1.0);
  return u * u * u * (10 - 15 * u + 6 * u * u);
}
constexpr double kAccelerationDuration = 0.5;  // of a movement's start and of its end, in seconds
// Returns the strength of a periodic movement, which starts and ends gradually.
double fade_factor(double time, double seconds) {
  return smooth_step(time / kAccelerationDuration) * smooth_step((seconds - time) / kAccelerationDuration);
}
// Returns the distance covered until `time` at a speed of 1, including the gradual start and end.
double distance_covered(double time, double seconds) {
  const auto after_start = [](double t) {
    const double u = std::min(t / kAccelerationDuration, 1.0);
    return kAccelerationDuration * u * u * u * u * (2.5 - 3 * u + u * u) +
           std::max(t - kAccelerationDuration, 0.0);
  };
  return time < seconds / 2 ? after_start(time)
                            : seconds - kAccelerationDuration - after_start(seconds - time);
}

Pose interpolate_pose(const Pose& from, const Pose& to, double part) {
  const double done = smooth_step(part);
  return {
      from.position + done * (to.position - from.position),
      from.orientation * to_quaternion(done * rotation_vector(inverse(from.orientation) * to.orientation))};
}

Pose fall(const Pose& from, double time) {
  constexpr double kFall = 0.35, kStop = 0.05, kSpeed = kGravity * kFall;
  const double falls = std::min(time, kFall), stops = std::clamp(time - kFall, 0.0, kStop);
  const double depth = kGravity * falls * falls / 2 + kSpeed * (stops - stops * stops / (2 * kStop));
  return {from.position - Vector{0, 0, depth},
          from.orientation * to_quaternion({smooth_step(time / (kFall + kStop)), 0, 0})};
}

// Returns the pose of a falling wrist. The whole body tips forward and turns the arm with it, in every posture of the
// arm. The ground acts as a hard spring.
Pose pose_while_falling(const Pose& from, double time) {
  constexpr double kFall = 0.4, kPulsation = 2 * kPi * 35, kRest = 0.06, kBreath = 2 * kPi * 0.25;
  constexpr Vector kPull{5, 4, -kGravity};
  const double falls = std::min(time, kFall), lies = std::max(time - kFall, 0.0);
  const double bounces = std::exp(-lies / kRest) * std::sin(kPulsation * lies) / kPulsation;
  const double turned = 1.6 * smooth_step(time / kFall) - 0.8 * smooth_step(lies / 0.5);
  const double breath = 0.01 * std::sin(kBreath * lies);
  return {from.position + (falls * falls / 2 + kFall * bounces) * kPull,
          to_quaternion({0, turned, -0.3 * turned}) * from.orientation *
              to_quaternion({breath, 8 * bounces, 5 * bounces})};
}

// Parameters of a movement on foot: the body moves up and down with each step, and the arm swings once in two steps.
struct Gait {
  double steps_per_second;
  double swing;        // radians
  double bob, strike;  // metres; vertical movement at the rate of the steps and at twice this rate
  double rise;         // metres climbed with each step
};
constexpr Gait kWalkingGait = {1.9, 0.3, 0.048, 0.004, 0}, kRunningGait = {2.7, 0.4, 0.1, 0.01, 0};
constexpr Gait kUpstairsGait = {1.6, 0.2, 0.045, 0.005, 0.17},
               kDownstairsGait = {1.8, 0.2, 0.05, 0.006, -0.17};

const Gait* gait_of(Wrist::Movement movement) {
  switch (movement) {
    case Wrist::walking: return &kWalkingGait;
    case Wrist::running: return &kRunningGait;
    case Wrist::climbing_stairs: return &kUpstairsGait;
    case Wrist::descending_stairs: return &kDownstairsGait;
    default: return nullptr;
  }
}

Pose pose_while_walking(const Gait& gait, const MovementPhase& phase, const Pose& from, double time) {
  constexpr double kArm = 0.6;
  const double rate = phase.pace * gait.steps_per_second;
  const double strength = phase.strength * fade_factor(time, phase.seconds);
  const double step = 2 * kPi * rate * time;
  const double swing = strength * gait.swing * std::sin(step / 2);
  const double height = strength * (gait.bob * std::cos(step) + gait.strike * std::cos(2 * step + 1));
  const Vector arm{kArm, 0, 0};  // vector from the shoulder to the watch, in the device's frame
  const Quaternion swung = from.orientation * to_quaternion({0, 0, swing});
  return {from.position + rotate(swung, arm) - rotate(from.orientation, arm) + Vector{0, 0, height}, swung};
}

// Parameters of a movement without steps: a regular movement of the arm, and a vibration on many frequencies.
struct ArmMovement {
  double beat;             // Hz
  double push, rock;       // g; mainly along x (push) and along y (rock), at the frequency of the beat
  double lowest, highest;  // Hz; range of the vibration
  double shaking;          // g; strength of the whole vibration
};
constexpr ArmMovement kCyclingMovement = {1.3, 0.02, 0.03, 5, 22, 0.22},
                      kExerciseMovement = {1.7, 0.6, 0.1, 3, 12, 0.12};
constexpr ArmMovement kFidgetingMovement = {0.7, 0.01, 0.01, 2, 9, 0.06};

Pose handle(const ArmMovement& handling, const MovementPhase& phase, const Pose& from, double time) {
  constexpr int kShakes = 16;
  const double strength = phase.strength * fade_factor(time, phase.seconds);
  const auto swing = [&](double hz, double g, double start) {  // returns metres
    const double pulsation = 2 * kPi * phase.pace * hz;
    return strength * g * kGravity / (pulsation * pulsation) * std::sin(pulsation * time + start);
  };
  Vector moved{swing(handling.beat, handling.push, 0), swing(handling.beat, handling.rock, 2),
               swing(handling.beat, handling.push / 2, 1)};
  for (int i = 0; i < kShakes; ++i) {
    const double part = (i + 0.5) / kShakes, start = 2 * kPi * std::fmod(i * std::numbers::phi, 1);
    const double hz = handling.lowest * std::pow(handling.highest / handling.lowest, part);
    const double g = handling.shaking / std::sqrt(kShakes);
    moved = moved +
            Vector{swing(hz, 0.6 * g, start), swing(hz * 1.03, 0.5 * g, 2 * start), swing(hz, g, 3 * start)};
  }
  return {from.position + moved,
          from.orientation * to_quaternion({0, strength * 0.02 * std::sin(0.9 * time), 0})};
}
}  // namespace

Pose pose_during(const MovementPhase& phase, const Pose& from, double time) {
  constexpr double kTilt = 0.3;  // tilt of the display towards the wearer's face, in radians
  const Vector raised{0.3, 0, 1.4}, hanging{0, 0, 0.8}, ahead{0.5, 0, 1};
  // The device is worn on the right arm with the crown on the left. While the arm hangs down, the display faces right;
  // while it is raised, the hand points forward and to the left.
  const Quaternion arm_down = to_quaternion({0, 0, -kPi / 2}) * to_quaternion({0, kPi / 2, 0});
  const Quaternion face_up = to_quaternion({0, 0, 1.1}) * to_quaternion({-kTilt, 0, 0}),
                   on_bar = to_quaternion({0, 0.5, 0}) * to_quaternion({0.5, 0, 0});
  if (const Gait* gait = gait_of(phase.movement)) return pose_while_walking(*gait, phase, from, time);
  switch (phase.movement) {
    case Wrist::raised: {
      const auto [position, q] = interpolate_pose(from, {raised, face_up}, time / phase.seconds);
      return {position,
              q * to_quaternion({kTilt * (1 - phase.strength) * smooth_step(time / phase.seconds), 0, 0})};
    }
    case Wrist::lowered: {
      // If the display of a raised wrist was tilted, the forearm turns back. Without this, it would take the shorter
      // way and turn on, which an arm cannot do.
      const Vector turned = rotation_vector(inverse(face_up) * from.orientation);
      const double tilt = std::hypot(turned.y, turned.z) < 1e-6 ? turned.x : 0;
      const auto [position, q] =
          interpolate_pose({from.position, from.orientation * to_quaternion({-tilt, 0, 0})},
                           {hanging, arm_down}, time / phase.seconds);
      return {position, q * to_quaternion({tilt * (1 - smooth_step(time / phase.seconds)), 0, 0})};
    }
    case Wrist::forward: return interpolate_pose(from, {ahead, on_bar}, time / phase.seconds);
    case Wrist::falling: return fall(from, time);
    case Wrist::tumbling: return pose_while_falling(from, time);
    case Wrist::cycling: return handle(kCyclingMovement, phase, from, time);
    case Wrist::exercising: return handle(kExerciseMovement, phase, from, time);
    case Wrist::fidgeting: return handle(kFidgetingMovement, phase, from, time);
    default: return from;
  }
}

double height_climbed(const MovementPhase& phase, double time) {
  const Gait* gait = gait_of(phase.movement);
  return gait ? gait->rise * steps_per_second(phase) * distance_covered(time, phase.seconds) : 0;
}

double steps_per_second(const MovementPhase& phase) {
  const Gait* gait = gait_of(phase.movement);
  return gait ? phase.pace * gait->steps_per_second : 0;
}

}  // namespace soc
