#include "sense/touch/contacts/kernel.h"

#include <algorithm>
#include <utility>

#include "sense/touch/contacts/blob_shape.h"
#include "sense/touch/contacts/blobs.h"
#include "sense/touch/contacts/border.h"
#include "sense/touch/contacts/edge_contacts.h"
#include "sense/touch/contacts/thresholds.h"
#include "sense/touch/contacts/track_motion.h"

namespace {
void score_tracks(const ContactRules& rules, const TouchFrame& frame, TouchContacts& contacts) {
  constexpr float kStoredLess = 100;
  if (!rules.score) return;
  for (TouchTrack& track : contacts.live_tracks())
    if (track.slot) track.score = rules.score(frame, contacts.blobs[track.slot]) - kStoredLess;
}
}  // namespace

void reset_contacts(TouchTiming& timing, TouchContacts& contacts) {
  constexpr u32 kFirstSpan = 200;
  timing.span = timing.previous_span = kFirstSpan;
  timing.time_step = 1;
  tulvo_contacts_reset(contacts);
  tulvo_tracks_reset(contacts);
}

void repair_touch_record(std::span<u8> previous_tracks, TouchContacts& contacts) {
  for (u8& track : previous_tracks) track = track < kTrackCount ? track : u8{0};
  contacts.blob_count = std::clamp<s32>(contacts.blob_count, kFirstBlob, kBlobSlotCount);
  for (u32 slot = 0; slot < kBlobSlotCount; ++slot) contacts.blobs[slot].slot = static_cast<u8>(slot);
  for (u32 id = 0; id < kTrackCount; ++id) {
    contacts.tracks[id].id = static_cast<u8>(id);
    contacts.tracks[id].slot = 0;
  }
}

// If two frames are too close together to measure the time between them, assumes the usual interval.
void begin_frame(u32 time, TouchTiming& timing, TouchContacts& contacts) {
  constexpr u32 kShortest = 5;
  timing.previous_number = timing.number++;
  timing.step = timing.number - timing.previous_number;
  timing.previous_time = std::exchange(timing.time, time);
  const u32 passed = time - timing.previous_time;
  const bool is_regular = !timing.previous_number || passed < kShortest;
  timing.span = is_regular ? timing.previous_span * timing.step : 12 * passed;
  timing.time_step = is_regular ? timing.previous_span / 192 : 16 * passed;
  contacts.previous_flags = std::exchange(contacts.flags, u16{0});
}

void tulvo_hysteresis_update(const TouchTiming& timing, bool flag, EdgeHysteresis& record) {
  constexpr u32 kLongOn = 160, kLongOff = 641;
  const u32 passed = timing.time - timing.previous_time;
  record.on_time = flag ? record.on_time + passed : 0;
  record.off_time = flag ? 0 : record.off_time + passed;
  record.is_on = record.is_on ? flag || record.off_time < kLongOff : record.on_time > kLongOn;
}

s16 tulvo_peak_threshold(const ContactRules& rules, s16& last, TouchContacts& contacts) {
  const s16 now = contacts.screening.is_busy ? kMinPeakWhileBusy : rules.min_peak;
  contacts.threshold_dropped = std::exchange(last, now) > now;
  return now;
}

void find_contacts(const TouchGrid& grid, const ContactRules& rules, s16 min_peak, PreviousBlobs previous,
                   const TouchTiming& timing, TouchFrame& frame, TouchContacts& contacts) {
  find_blobs(grid, rules, frame.signal, contacts);
  if (!(contacts.screening.options & kNoBorderEstimation)) extrapolate_border(grid, frame.signal, contacts);
  assign_border_nodes(grid, frame.signal, contacts);
  measure_blobs(grid, rules, frame.signal, contacts);
  find_edge_contacts(grid, rules, frame.signal, contacts);
  assign_tracks(grid, previous, contacts);
  update_tracks(grid, timing, min_peak, contacts);
  score_tracks(rules, frame, contacts);
  classify_tracks(grid, rules, timing, frame.is_touch_active, contacts);
}
