// Detects false touches, which occur when the baseline is wrong: the values that the glass measured at rest have to be
// learned again.
#pragma once
#include "sense/touch/contacts/records.h"
#include "sense/touch/raw/glass/frame.h"

struct TouchState {
  bool is_touched;  // there is an accepted contact or a strong touch
  bool is_active;   // much of the glass is active
  bool has_large_object;
};

// Returns whether the baseline has to be learned again.
bool check_baselines(u32 now, std::span<const s16> position, std::span<const s16> force,
                     const TouchState& state, TouchContacts& contacts);
