// Limits for the light reflected by skin, in the units of the generation's front end.
#pragma once
#include "common/types.h"

struct ContactLimits {
  // Limits for the reflected light. `least_drive` and `most_drive` are multiplied by the lamp's current and the gain.
  // Later checks only compare the light with `least_for_gain` times the gain, or use the first two limits again if
  // `least_for_gain` is 0.
  u32 least_drive, most_drive, least_for_gain;

  s32 bright, bright_dark;
  struct Range {
    u32 least, span;
  } range;  // expected range of the light

  // The minimum variation is the light's level divided by `divisor`, or `low` if the level is below `floor`. It is
  // limited to `for_gain` times the gain.
  struct Share {
    u32 divisor, floor, low;
  };
  Share doubtful, enough, least, own, enough_for_long;
  u8 for_gain;

  // The host's one-time forced contact ends with the first frame that cannot be evaluated.
  bool ends_when_forced_once;
};
extern const ContactLimits kContactLimits;
