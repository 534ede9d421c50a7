// The rules that differ between the two kinds of glass: when a blob is a touch, and when a touch is accepted.
#pragma once
#include "sense/touch/contacts/records.h"

struct TouchFrame {
  // The nodes around the sensor are 0 at first; nodes that belong to no blob are removed later.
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
  s32 least_density = 89;       // in 256ths of its strength: a less dense blob at two edges counts as wide
  bool drops_released = false;  // whether a released finger counts as not accepted
};
