// From the sensor's pixels to steps of a quarter of its pattern. Integers only; an angle of 65536 is a whole period.
#pragma once
#include <optional>

#include "sense/merva/frame.h"

s16 merva_arctangent(s32 in_phase, s32 quadrature);

class MervaRotation {
 public:
  // A frame of few belongs to a slow rate: more than half a period may lie between two of them.
  void take(const u16 (&signal)[kMervaPixels], const u16 (&baseline)[kMervaPixels], bool is_of_few);

  s16 step() const { return step_; }  // with the last frame; mostly none
  s16 angle() const { return angle_; }
  s32 speed() const { return speed_; }  // from frame to frame

  // The rate that suits the speed better than the frame's, once that is clear.
  std::optional<u32> better_rate(u32 rate);

 private:
  s16 least_ = 0, largest_ = 0;  // smoothed, as the next two
  s32 in_phase_ = 0, quadrature_ = 0;
  s16 angle_ = 0, step_ = 0;
  s32 phase_ = 0;  // behind the last step
  s32 speed_ = 0;
  u32 slow_frames_ = 0;
};
