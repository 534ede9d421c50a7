// Classifies each contact, and all contacts of a frame together.
#pragma once
#include "sense/touch/contacts/rules.h"

// Returns whether the host receives the contact: it was accepted at once, or has lasted for more than one frame.
inline bool tulvo_track_is_reported(const TouchTrack& track) {
  return track.frames > 1 || (track.frames == 1 && track.accept_time == track.touch_time);
}

// Flags for all contacts of a frame together.
enum ContactFlags : u16 {
  kLargeObject = 1,
  kUnderLargeObject = 2,
  kRejectedContact = 4,
  kFinger = 0x10,
  kUnacceptedFinger = 0x80,
  kNewContact = 0x100,
};

void classify_tracks(const TouchGrid& grid, const ContactRules& rules, const TouchTiming& timing,
                     bool is_touch_active, TouchContacts& contacts);
