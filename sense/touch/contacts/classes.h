// What the contacts are doing, each and all together.
#pragma once
#include "sense/touch/contacts/rules.h"

// Accepted at once, or for a second frame: nobody hears of shorter ones.
inline bool tulvo_track_is_reported(const TouchTrack& track) {
  return track.frames > 1 || (track.frames == 1 && track.accept_time == track.touch_time);
}

// Of all contacts of a frame together.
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
