// Notices that the glass seems to be touched and is not: what it measured at rest has to be learned anew.
#pragma once
#include "sense/touch/contacts/records.h"
#include "sense/touch/raw/glass/frame.h"

struct TouchState {
  bool is_touched;  // by an accepted contact, or strongly
  bool is_active;   // much of the glass is
  bool has_large_object;
};

// True: learn it anew.
bool check_baselines(u32 now, std::span<const s16> position, std::span<const s16> force,
                     const TouchState& state, TouchContacts& contacts);
