// The rules that differ between the two kinds of glass: when a blob is a touch, and when a touch is accepted.
#pragma once
#include "sense/touch/contacts/records.h"

struct TouchFrame {
  // The image has a ring of additional nodes around those of the sensor. They are 0 at first; their signal is estimated
  // later.
  TouchImage signal;
  TouchImage reference;  // a second image of the same frame; only ContactRules::score() uses it
  bool is_touch_active = false;
};

struct ContactRules {
  s16 min_peak;       // minimum peak of a blob
  s16 min_edge_peak;  // minimum peak of a blob that only affects the outermost row
  float (*score)(const TouchFrame& frame, const TouchBlob& blob);  // null if this glass has no score
  bool (*is_settled)(const TouchTrack& track);                     // whether the contact can be accepted
  bool (*is_fading)(const TouchTrack& track);                      // whether the contact counts as released
  // A blob at two edges is probably too wide for a finger if its density is low in relation to its strength. If the
  // density is below this share of the strength, in 256ths, the blob gets the highest `width_score`.
  s32 min_density = 89;
  // Whether a finger stops being accepted when its release begins, not only when it is lifted.
  bool drops_released = false;
};
