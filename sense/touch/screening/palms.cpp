/*
 * Marks contacts as rejected if they look like the edge of a hand. In reject_palms, each live
 * track has a PalmRecord that gathers extremes of the whole image's statistics over the contact's
 * frames, not of the contact alone. While the contact lasts, only hits at a touched side can
 * reject it; once it is released, looks_like_palm judges the whole record. The side states in the
 * screening record must be updated beforehand.
 */
#include "sense/touch/screening/palms.h"

#include <algorithm>

#include "sense/touch/contacts/classes.h"

namespace {
// The minimum starts at the largest s32, so that the first evaluated frame sets it.
void reset(PalmRecord& palm) { palm = {.min_border_difference = 0x7FFFFFFF}; }

// Returns whether the touch began in the left or right quarter of the glass while something, such as a palm, rests
// along that side.
bool began_at_palm(const ScreeningFrame& frame, const ScreeningRecord& record, const TouchTrack& track) {
  const s32 left = frame.grid.min_position.x, width = frame.grid.max_position.x - left;
  return (track.start.x < left + width / 4 && record.left_edge.is_on) ||
         (track.start.x > left + 3 * width / 4 && record.right_edge.is_on);
}

void update_palm(const ImageStatistics& statistics, bool began_at_palm, PalmRecord& palm) {
  const auto keep_largest = [](u8& largest, s32 value) {
    largest = std::max(largest, static_cast<u8>(value));
  };
  palm.min_border_difference = std::min(palm.min_border_difference, statistics.border_difference);
  keep_largest(palm.max_touched, statistics.touched);
  keep_largest(palm.max_on_border, statistics.touched_on_border);
  palm.largest = std::max(palm.largest, statistics.largest);
  palm.side_hits = static_cast<u8>(std::min(palm.side_hits + began_at_palm, 255));
  ++palm.frames;
}

// Returns whether a contact that has ended was a palm.
bool looks_like_palm(const PalmRecord& palm) {
  constexpr s16 kFinger = 600;
  if (palm.largest > kFinger) return false;
  if (palm.max_on_border > 16 || palm.min_border_difference > 1600) return true;
  // With a difference of 504, 14 touched nodes make a palm; with 503, it takes 16 and a largest
  // value of at most 438.
  if (palm.min_border_difference >= 504 ? palm.max_touched > 13
                                        : palm.largest <= 438 && palm.max_touched > 15)
    return true;
  return palm.largest < kFinger && (palm.side_hits > 2 || palm.side_hits == palm.frames);
}
}  // namespace

void reject_palms(const ScreeningFrame& frame, TouchContacts& contacts) {
  constexpr u8 kManyHits = 20;
  if (!contacts.summary.live && !contacts.summary.previous_live) return;
  for (u32 i = 0; TouchTrack & track : contacts.live_tracks()) {
    // Taken before any `continue`, as the index has to advance with the tracks.
    PalmRecord& palm = contacts.screening.palms[i++];
    if (track.frames == 1) reset(palm);
    const bool is_released = track.phase >= ContactPhase::just_released;
    if (track.phase >= ContactPhase::touching && (frame.includes_released_frames || !is_released))
      update_palm(frame.figures, began_at_palm(frame, contacts.screening, track), palm);
    if (track.status > ContactStatus::wide || !(tulvo_track_is_reported(track) || track.age == 1)) continue;
    const bool is_palm =
        track.phase < ContactPhase::just_released ? palm.side_hits > kManyHits : looks_like_palm(palm);
    if (is_palm) track.status = ContactStatus::rejected;
  }
}
