// The rules that differ between the two kinds of glass: when a blob is a touch, and when a touch is accepted.
#pragma once
#include "sense/touch/contacts/records.h"

struct TouchFrame {
  // The image has a ring of additional nodes around those of the sensor. They are 0 at first; their signal is estimated
  // later.
  TouchImage signal;
  TouchImage reference;  // a second measurement of the same frame
  bool is_touch_active = false;
};

struct ContactRules {
  s16 least_peak;       // minimum peak of a blob
  s16 least_edge_peak;  // minimum peak of a blob that only affects the outermost row
  float (*score)(const TouchFrame& frame, const TouchBlob& blob);  // null if this glass has no score
  bool (*is_settled)(const TouchTrack& track);                     // whether the contact can be accepted
  bool (*is_fading)(const TouchTrack& track);                      // whether the contact counts as released
  // A blob's `wide_score` is high if the blob is probably too wide for a finger. A blob at two edges gets the highest
  // score unless its density exceeds this share of its strength, in 256ths.
  s32 least_density = 89;
  // Whether a finger stops being accepted when its release begins, not only when it is lifted.
  bool drops_released = false;
};
