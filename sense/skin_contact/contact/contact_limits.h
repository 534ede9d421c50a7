// Limits for the light reflected by skin, in the units of the generation's front end.
#pragma once
#include "common/types.h"

struct ContactLimits {
  // Limits for the reflected light. After a change of the gain, the light must be between `min_drive` and
  // `max_drive`, each multiplied by the LED's current and the gain. In later frames, it must only reach
  // `min_per_gain` times the gain. If `min_per_gain` is 0, the first two limits also apply to later frames.
  u32 min_drive, max_drive, min_per_gain;

  s32 bright, bright_dark;
  struct Range {
    u32 min, span;
  } range;  // expected range of the light

  // Each HeartPulseLimit is a limit for the variation of the light by the pulse. The limit is the light's level divided
  // by `divisor`, or `low` for levels below `floor`. It never exceeds the gain times `max_per_gain`.
  struct HeartPulseLimit {
    u32 divisor, floor, low;
  };
  HeartPulseLimit doubtful, enough, min, own, enough_for_long;
  u8 max_per_gain;

  // A change of the front end's settings ends the detection if ContactSettings::force is kNotForced. If this flag is
  // set, it also does so for kOnce.
  bool ends_when_forced_once;

  bool evaluates_last_frame;  // whether the frame after ContactDetector::disarm() is still evaluated
};
extern const ContactLimits kContactLimits;
