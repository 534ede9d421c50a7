/*
 * Rejects contacts by their history, in two independent passes over the live tracks. The first
 * looks at weak contacts once they are released, the second at contacts that rest while swipes are
 * expected. For the second, a suspicion is kept in the track's may_be_swipe and takes effect when
 * the contact has lasted long enough.
 */
#include "sense/touch/screening/rejections.h"

#include "sense/touch/contacts/classes.h"
#include "sense/touch/contacts/geometry.h"

namespace {
// Returns whether the contact's whole path, from `least` to `most`, fits in 15% of the width and
// height and keeps clear of the borders.
bool stayed_in_edge_margins(const ScreeningFrame& frame, const TouchTrack& track) {
  const TouchGrid& grid = frame.grid;
  const s32 width = grid.max_position.x - grid.min_position.x,
            height = grid.max_position.y - grid.min_position.y;
  const auto part = [](double share, s32 length) { return static_cast<s32>(share * length); };
  const bool is_first_side = frame.swipe_start_edge == 1;
  // The edge where swipes begin gets the wider margin: for edge 1 and a height of 2000 from y = 0,
  // y has to stay between 70 and 1740.
  const double above = is_first_side ? 0.035 : 0.13, below = is_first_side ? 0.13 : 0.035;
  return track.least.x > static_cast<s32>(grid.min_position.x + 0.05 * width) &&
         track.most.x < static_cast<s32>(grid.max_position.x - 0.05 * width) &&
         track.most.x < track.least.x + part(0.15, width) &&
         track.most.y < track.least.y + part(0.15, height) &&
         track.least.y > static_cast<s32>(grid.min_position.y + above * height) &&
         track.most.y < static_cast<s32>(grid.max_position.y - below * height);
}
}  // namespace

void reject_weak_contacts(TouchContacts& contacts) {
  constexpr s32 kWeak = 192;
  constexpr s16 kNear = 209;
  for (TouchTrack& track : contacts.live_tracks())
    if (track.phase >= ContactPhase::just_released && track.weakness_score >= kWeak &&
        tulvo_vec_magnitude(track.touched_down, track.position) <= kNear)
      track.status = ContactStatus::rejected;
}

void reject_resting_contacts(const ScreeningFrame& frame, TouchContacts& contacts) {
  constexpr u32 kLongInterval = 85, kLongAccepted = 326;
  constexpr s16 kLong = 1800, kFaintPeak = 299;
  if (frame.swipe_start_edge < 1 || frame.swipe_start_edge > 2 ||
      (!contacts.summary.reported && !contacts.summary.lifted))
    return;
  const bool has_paused = frame.timing.previous_time && frame.interval() > kLongInterval;
  for (TouchTrack& track : contacts.live_tracks()) {
    if (!tulvo_track_is_reported(track)) continue;
    // Noted before the test of the duration below, so that a pause in the first 326 ms still
    // counts later.
    if (track.status == ContactStatus::wide || (track.frames > 1 && has_paused))
      track.screening.may_be_swipe = 1;
    if (track.phase >= ContactPhase::just_released || frame.now() - track.accept_time < kLongAccepted)
      continue;
    const bool is_suspicious = track.screening.may_be_swipe || track.largest_major > kLong ||
                               (frame.allows_whole_hand_touch && track.largest_peak <= kFaintPeak);
    if (is_suspicious && stayed_in_edge_margins(frame, track)) track.status = ContactStatus::rejected;
  }
}
