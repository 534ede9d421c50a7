// A palm or a sleeve covers most of the glass. It is one contact, and all others are gone.
#pragma once
#include "sense/touch/contacts/contact_report.h"
#include "sense/touch/screening/frame.h"

struct LargeObject {
  TouchBlob shape = {};
  s16 strength = 0, inner_strength = 0;
  bool is_confirmed = false;
  bool hides_contacts = false;  // the frame's contacts mean nothing

  // Who has chosen the mode for a test sees the contacts all the same.
  u32 remaining_stages(u32 stages, u32 options) const {
    if (!hides_contacts) return stages;
    return stages & ~(chosen(options, TouchChoice::mode) ? kGestureStage : kGestureStage | kContactStages);
  }
};

LargeObject screen_large_object(const ScreeningFrame& frame, const TouchImage& image,
                                TouchContacts& contacts);

// As the only contact, from the flags of this frame and the last one.
ReportedContact reported_large_object(const TouchGrid& grid, const LargeObject& object, u16 now, u16 before);
