// What the two kinds of glass see differently: when there is a touch, and when it counts.
#pragma once
#include "sense/touch/contacts/records.h"

struct TouchFrame {
  TouchImage signal;     // the ring is 0; what belongs to no blob is taken out
  TouchImage reference;  // a second measurement
  bool is_touch_active = false;
};

struct ContactRules {
  s16 least_peak;                                                  // of a blob
  s16 least_edge_peak;                                             // of one that only the outermost row sees
  float (*score)(const TouchFrame& frame, const TouchBlob& blob);  // null: there is none
  bool (*is_settled)(const TouchTrack& track);                     // to be accepted
  bool (*is_fading)(const TouchTrack& track);                      // to be released
  s32 least_density = 89;       // 256ths of its strength: a blob at two edges that is less dense is wide
  bool drops_released = false;  // a finger that was released counts as not accepted
};
