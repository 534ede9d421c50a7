// Detects a large object, such as a palm or a sleeve, that covers most of the glass. It is reported as a single contact
// and replaces all others.
#pragma once
#include "sense/touch/contacts/contact_report.h"
#include "sense/touch/screening/frame.h"

struct LargeObject {
  TouchBlob shape = {};
  s16 strength = 0, inner_strength = 0;
  bool is_confirmed = false;
  bool hides_contacts = false;  // the contacts of this frame have to be ignored

  // Returns the stages that still have to process the frame. A large object normally hides the contacts, so their
  // stages are skipped. If the host has selected the touch mode for a test, they are not skipped.
  u32 remaining_screening_stages(u32 stages, u32 options) const {
    if (!hides_contacts) return stages;
    return stages & ~(find_test_override(options, TouchTestOverride::mode) ? kGestureStage
                                                                           : kGestureStage | kContactStages);
  }
};

// Updates `object` with this frame. When the object is lifted, it keeps its position for the report to the host.
void update_large_object(const ScreeningFrame& frame, const TouchImage& image, TouchContacts& contacts,
                         LargeObject& object);

// Returns the large object as a contact. `now` and `before` are the flags of this frame and of the previous one.
ReportedContact make_large_object_contact(const TouchGrid& grid, const LargeObject& object, u16 now,
                                          u16 before);
