// Decides which contacts of a frame are intentional touches by fingers.
#pragma once
#include "sense/touch/screening/touch_kind.h"

class ContactScreening {
 public:
  void reset() { touch_kind_.reset(); }

  // `hides_contacts`: a large object covers the glass, so the contacts are ignored.
  void filter_contacts(const ScreeningFrame& frame, bool hides_contacts, TouchContacts& contacts);

  bool is_uncertain(const TouchContacts& contacts) const {
    return touch_kind_.tulvo_orientation_uncertain(contacts.screening.estimate);
  }

 private:
  TouchKindEstimator touch_kind_;
};
