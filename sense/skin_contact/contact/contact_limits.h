// What skin must look like to the generation's front end, in its own counts.
#pragma once
#include "common/types.h"

struct ContactLimits {
  // The light that comes back, for each unit of current and gain; and later on, when 0 says the same, for each unit of
  // gain alone.
  u32 least_drive, most_drive, least_for_gain;

  s32 bright, bright_dark;
  struct Range {
    u32 least, span;
  } range;  // in which it is expected

  // How much it varies at least: a share of its level, or `low` when that is below `floor`; no more than the gain allows.
  struct Share {
    u32 divisor, floor, low;
  };
  Share doubtful, enough, least, own, enough_for_long;
  u8 for_gain;

  // With a frame that can't be judged, although the host has forced the contact once.
  bool ends_when_forced_once;
};
extern const ContactLimits kContactLimits;
