// Limits for the light reflected by skin, in the units of the generation's front end.
#pragma once
#include "common/types.h"

struct ContactLimits {
  // Limits for the reflected light. The first two apply per unit of current and gain. Later checks use `least_for_gain`
  // per unit of gain, or the first two limits again if it is 0.
  u32 least_drive, most_drive, least_for_gain;

  s32 bright, bright_dark;
  struct Range {
    u32 least, span;
  } range;  // expected range of the light

  // Minimum variation: a share of the level, or `low` if the level is below `floor`, but no more than the gain allows.
  struct Share {
    u32 divisor, floor, low;
  };
  Share doubtful, enough, least, own, enough_for_long;
  u8 for_gain;

  // The host's one-time forced contact ends with the first frame that cannot be evaluated.
  bool ends_when_forced_once;
};
extern const ContactLimits kContactLimits;
