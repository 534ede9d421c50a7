// A palm or a sleeve covers most of the glass. It is one contact, and all others are gone.
#pragma once
#include "sense/touch/screening/frame.h"

struct LargeObject {
  TouchBlob shape = {};
  s16 strength = 0, inner_strength = 0;
  bool is_confirmed = false;
  bool hides_contacts = false;  // the frame's contacts mean nothing
};

LargeObject screen_large_object(const ScreeningFrame& frame, const TouchImage& image,
                                TouchContacts& contacts);
