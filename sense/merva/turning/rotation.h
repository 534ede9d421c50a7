// Calculates the crown's rotation from the sensor's pixels, in steps of a quarter of the observed pattern's period.
// Uses only integers; an angle of 65536 is a full period.
#pragma once
#include <optional>

#include "sense/merva/frame.h"

s16 merva_arctangent(s32 in_phase, s32 quadrature);

class MervaRotation {
 public:
  // `is_low_rate`: the frame belongs to a low rate, at which the pattern may move by more than half a period between
  // two frames.
  void update(const u16 (&signal)[kMervaPixelCount], const u16 (&baseline)[kMervaPixelCount],
              bool is_low_rate);

  s16 step() const { return step_; }  // steps of the latest frame; usually 0
  s16 angle() const { return angle_; }
  s32 speed() const { return speed_; }  // smoothed change of the angle from one frame to the next

  // Returns the frame rate for the current speed: a higher one at once, a lower one only after five slow frames.
  // Otherwise returns nothing.
  std::optional<u32> suggested_frame_rate(u32 rate);

 private:
  s16 least_ = 0, largest_ = 0;  // smoothed minimum and maximum of the pixels
  s32 in_phase_ = 0, quadrature_ = 0;
  s16 angle_ = 0, step_ = 0;
  s32 phase_ = 0;  // angle since the latest step
  s32 speed_ = 0;
  u32 slow_frames_ = 0;
};
