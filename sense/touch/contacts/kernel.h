// Finds the contacts in a frame's measurements.
#pragma once
#include "sense/touch/contacts/classes.h"
#include "sense/touch/contacts/tracks.h"

// The data that is kept from one frame to the next. The host can read the record.
template <u32 kRows>
struct ContactSearchState {
  TouchRecord<kRows> record = {};
  s16 min_peak = 0;
};

void reset_contacts(TouchTiming& timing, TouchContacts& contacts);

// Corrects invalid indices in the record, since the host may write to it.
void repair_touch_record(std::span<u8> previous_tracks, TouchContacts& contacts);
template <u32 kRows>
void repair_touch_record(TouchRecord<kRows>& record) {
  repair_touch_record(record.previous_tracks, record.contacts);
}

template <u32 kRows>
void tulvo_state_reset(ContactSearchState<kRows>& memory) {
  memory.record = {};
  reset_contacts(memory.record.timing, memory.record.contacts);
}

void begin_frame(u32 time, TouchTiming& timing, TouchContacts& contacts);  // `time` is in milliseconds
void tulvo_hysteresis_update(const TouchTiming& timing, bool flag, EdgeHysteresis& record);

// Returns the minimum height of a blob's peak. In the frame in which this minimum decreases, new contacts are marked
// (`threshold_dropped`), since they may have been there before, but too weak to be detected.
s16 tulvo_peak_threshold(const ContactRules& rules, s16& last, TouchContacts& contacts);

void find_contacts(const TouchGrid& grid, const ContactRules& rules, s16 min_peak, PreviousBlobs previous,
                   const TouchTiming& timing, TouchFrame& frame, TouchContacts& contacts);

template <u32 kRows>
void tulvo_signal_kernel(const TouchGrid& grid, const ContactRules& rules, TouchFrame& frame,
                         ContactSearchState<kRows>& memory) {
  TouchRecord<kRows>& record = memory.record;
  const s16 min_peak = tulvo_peak_threshold(rules, memory.min_peak, record.contacts);
  find_contacts(grid, rules, min_peak, record.previous_blobs(), record.timing, frame, record.contacts);
}
