/*
 * Keeps doubtful contacts from counting as touches by giving them the status held_back, for a few
 * frames or until they lift. hold_back_edge_contacts sums up the frame in an EdgeHoldContext, and
 * update_edge_hold picks the step for a track: begin when it is accepted, update_held_contact
 * while a hold lasts, was_finger when it is released. Between frames the state is in
 * track.screening: is_held marks the first short hold, is_latched the longer second one, and
 * countdown serves both in turn.
 */
#include "sense/touch/screening/edge_hold.h"

#include "sense/touch/contacts/classes.h"
#include "sense/touch/contacts/edge_origin.h"
#include "sense/touch/contacts/geometry.h"

namespace {
struct EdgeHoldContext {
  bool is_covered;  // something other than a finger covers the glass
  // Matters only while is_covered is not set, which takes precedence where the two lead to
  // different results.
  bool is_uncertain;
  bool is_touch_active;
};

void release(TrackScreeningState& screening) {
  screening.is_held = screening.countdown = screening.is_latched = screening.is_held_permanently = 0;
}

void hold_back_permanently(TouchTrack& track) {
  track.status = ContactStatus::held_back;
  track.screening.is_held_permanently = 1;
}

// The countdown includes this frame: with 5, the contact is held now and while the countdown runs
// 4, 3, 2, 1, then judged at 0.
void begin(const EdgeHoldContext& context, TouchTrack& track) {
  TrackScreeningState& screening = track.screening;
  screening.countdown = context.is_uncertain ? 2 : 0;
  if (context.is_touch_active || context.is_covered) screening.countdown = 5;
  screening.is_held = screening.countdown != 0;
  if (screening.is_held) track.status = ContactStatus::held_back;
}

// Decides after the first frames whether the contact still has to be held back.
void decide_hold_after_first_frames(const TouchGrid& grid, const EdgeHoldContext& context,
                                    TouchTrack& track) {
  const s16 distance = tulvo_edge_flags(grid, track.start);
  const bool is_covered = context.is_covered && distance <= 20;
  const bool is_faint = !context.is_covered && context.is_uncertain &&
                        (distance == 0 || (distance <= 9 && track.largest_strength <= 139));
  // Ends the first hold before the tests, so a contact that passes both is not visited again by
  // update_held_contact.
  track.screening.is_held = 0;
  if (!is_covered && !is_faint) return;
  track.status = ContactStatus::held_back;
  track.screening.countdown = is_covered ? 10 : 20;
  track.screening.is_latched = 1;
}

void update_held_contact(const TouchGrid& grid, const EdgeHoldContext& context, TouchTrack& track) {
  TrackScreeningState& screening = track.screening;
  if (screening.countdown) --screening.countdown;
  if (screening.is_held) {
    if (screening.countdown)
      track.status = ContactStatus::held_back;
    else
      decide_hold_after_first_frames(grid, context, track);
    return;
  }
  // A latched contact is freed early if it is far inside and strong; otherwise it is held for good
  // when the countdown ends.
  if (tulvo_edge_flags(grid, track.position) >= 601 && track.largest_strength >= 141) {
    screening.is_latched = 0;
    return;
  }
  track.status = ContactStatus::held_back;
  if (screening.countdown) return;
  screening.is_latched = 0;
  screening.is_held_permanently = 1;
}

// Returns whether a contact that has ended was a finger.
bool was_finger(const TouchGrid& grid, const EdgeHoldContext& context, const TouchTrack& track) {
  constexpr s16 kFarInside = 401;
  const auto is_inside = [&](TouchPosition at) { return tulvo_edge_flags(grid, at) >= kFarInside; };
  // A largest strength of 160 is enough only if the contact both began and ended at least 401
  // inside; above 203 the place does not matter.
  if (context.is_covered)
    return (track.largest_strength > 203 ||
            (track.largest_strength >= 153 && is_inside(track.start) && is_inside(track.position))) &&
           track.largest_major >= 450 && track.largest_major <= 1300 && track.max_tracks <= 1;
  if (context.is_uncertain) return track.largest_strength >= 140 && track.max_tracks < 3;
  return track.phase != ContactPhase::lifted || track.lift_time - track.accept_time > 19 ||
         tulvo_edge_flags(grid, track.start) >= 20;
}

void update_edge_hold(const ScreeningFrame& frame, const EdgeHoldContext& context, TouchTrack& track) {
  TrackScreeningState& screening = track.screening;
  const bool is_lifted = track.phase == ContactPhase::lifted;
  // A permanent hold goes before all other cases. In the frame of the lift its state is cleared,
  // but the status still says held_back.
  if (screening.is_held_permanently) {
    if (is_lifted) release(screening);
    track.status = ContactStatus::held_back;
  } else if ((context.is_touch_active || context.is_covered || context.is_uncertain) &&
             track.flags & kEnteredOverEdge) {
    hold_back_permanently(track);
  } else if (track.accept_time == frame.now()) {
    begin(context, track);
  } else if (track.phase == ContactPhase::accepted && (screening.is_held || screening.is_latched)) {
    update_held_contact(frame.grid, context, track);
  } else if (track.release_time != frame.now()) {
    if (is_lifted) release(screening);
  } else if (screening.is_held || screening.is_latched || !was_finger(frame.grid, context, track)) {
    hold_back_permanently(track);
  }
}
}  // namespace

void hold_back_edge_contacts(const ScreeningFrame& frame, const TouchKindEstimator& kind,
                             TouchContacts& contacts) {
  const TouchKindEstimate& estimate = contacts.screening.estimate;
  const EdgeHoldContext context{estimate.chosen == 2, kind.tulvo_orientation_uncertain(estimate),
                                frame.is_touch_active};
  for (TouchTrack& track : contacts.live_tracks()) {
    // Clears a hold left in the track, such as one that became permanent in the frame of the lift.
    if (track.frames == 1) release(track.screening);
    if (tulvo_track_is_reported(track) || track.age == 1) update_edge_hold(frame, context, track);
  }
}
