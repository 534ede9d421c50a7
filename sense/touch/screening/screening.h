// Which contacts of a frame are fingers that mean it.
#pragma once
#include "sense/touch/screening/touch_kind.h"

class Screening {
 public:
  void reset() { kind_.reset(); }

  // Under a large object they mean nothing.
  void screen_contacts(const ScreeningFrame& frame, bool hides_contacts, TouchContacts& contacts);

  bool is_uncertain(const TouchContacts& contacts) const {
    return kind_.tulvo_orientation_uncertain(contacts.screening.estimate);
  }

 private:
  TouchKind kind_;
};
