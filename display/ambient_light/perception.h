// Whether a change of brightness is worth showing, and how it is shown so that nobody notices a step.
#pragma once

float ramp_seconds(float perceived_change);  // that a change should take
float step_rate(float nits_per_second);      // Hz

// What is known when a light sample comes.
struct BrightnessChange {
  float current_nits, target_nits;  // 0: nobody has said any yet
  float lux, previous_lux;
  bool is_ramping;

  bool is_worth_showing() const;
};
