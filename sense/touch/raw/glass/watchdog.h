// Detects false touches, which a wrong baseline causes. The caller then has to learn the baseline (the values of the
// untouched glass) again.
#pragma once
#include "sense/touch/contacts/records.h"
#include "sense/touch/raw/glass/frame.h"

struct TouchState {
  bool is_touched;  // there is an accepted contact or a strong touch
  bool is_active;   // strong pressure affects nodes without fingers; see TouchModel::Activity
  bool has_large_object;
};

// Returns whether the baseline has to be learned again.
bool must_relearn_baselines(u32 now, std::span<const s16> position, std::span<const s16> force,
                            const TouchState& state, TouchContacts& contacts);
