// Decides whether a change of the brightness is noticeable, and how fast the brightness may change without visible
// steps.
#pragma once

float ramp_seconds(float perceived_change);  // recommended duration of a change
float ramp_steps_per_second(float nits_per_second);

// The brightness and the ambient light when a light sample arrives
struct BrightnessChange {
  float current_nits, target_nits;  // 0: no brightness was set yet
  float lux, previous_lux;
  bool is_ramping;

  bool is_visible_change() const;
};
