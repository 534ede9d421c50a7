#include "sense/touch/gestures/gestures.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "sense/touch/contacts/edge_origin.h"

namespace {
// Returns the average distance between the outermost nodes and the edge of the glass.
s32 average_distance_to_edge(const TouchGrid& grid) {
  const TouchPosition first = grid.position({1, 1}), right = grid.position({1, grid.columns}),
                      last = grid.position({grid.rows, 1});
  return (first.x + grid.max_position.x + grid.max_position.y + first.y - grid.min_position.x - right.x -
          last.y - grid.min_position.y) /
         4;
}

// Checks whether a contact has kept a distance from the edges, in multiples of the margin.
struct EdgeDistanceCheck {
  const TouchGrid& grid;
  const TouchTrack& track;
  double margins;

  bool keeps_horizontal_margin() const {
    return is_between(track.least.x, track.most.x, grid.min_position.x, grid.max_position.x);
  }
  bool keeps_vertical_margin() const {
    return is_between(track.least.y, track.most.y, grid.min_position.y, grid.max_position.y);
  }

 private:
  bool is_between(s16 min, s16 max, s16 first, s16 last) const {
    const double margin = margins * average_distance_to_edge(grid);
    return min >= static_cast<s32>(first + margin) && max <= static_cast<s32>(last - margin);
  }
};

bool tulvo_gesture_valid(const TouchTrack& track) {
  const u16 extent = static_cast<u16>(track.largest_major);
  return extent > 50 && extent <= 1300 && !(track.flags & kEnteredOverEdge) &&
         track.status >= ContactStatus::first_finger && track.status <= ContactStatus::entered_over_edge;
}

TouchPosition latest_movement(const TouchTrack& track) {
  return {static_cast<s16>(track.position.x - track.previous_position.x),
          static_cast<s16>(track.position.y - track.previous_position.y)};
}

// Returns the next state of a contact that had not moved before this frame. If it has moved now, it may become a swipe.
// If it rests for long enough, it becomes a hold.
Gesture update_resting_contact(const TouchGrid& grid, u32 now, TouchTrack& track) {
  constexpr s32 kMoved = 308;
  constexpr u32 kHeld = 360;
  const bool has_moved = std::abs(track.position.x - track.touched_down.x) >= kMoved ||
                         std::abs(track.position.y - track.touched_down.y) >= kMoved;
  if (!has_moved) {
    if (now - track.accept_time <= kHeld) return Gesture::touching;
    return tulvo_gesture_valid(track) && EdgeDistanceCheck{grid, track, 1.5}.keeps_horizontal_margin()
               ? Gesture::held
               : Gesture::rejected;
  }
  TrackScreeningState& gesture = track.screening;
  gesture.reference = track.least = track.most = track.position;
  gesture.largest_offset = gesture.smallest_offset = latest_movement(track);
  return Gesture::moving;
}

Gesture update_moving_contact(const TouchGrid& grid, TouchTrack& track) {
  constexpr s32 kFarAlong = 700, kFarAcross = 850, kStraightAlong = 600, kStraightAcross = 400;
  TrackScreeningState& gesture = track.screening;
  const TouchPosition step = latest_movement(track);
  gesture.largest_offset = {std::max(gesture.largest_offset.x, step.x),
                            std::max(gesture.largest_offset.y, step.y)};
  gesture.smallest_offset = {std::min(gesture.smallest_offset.x, step.x),
                             std::min(gesture.smallest_offset.y, step.y)};
  // The direction results from the whole distance, since single steps can go backwards while the finger hesitates.
  const s32 right = track.position.x - gesture.reference.x, down = track.position.y - gesture.reference.y,
            x = std::abs(right), y = std::abs(down);
  const EdgeDistanceCheck inside{grid, track, 1.5};
  const auto swipe = [&](SwipeDirection direction, bool is_straight) {
    if (!tulvo_gesture_valid(track) || !is_straight) return Gesture::rejected;
    gesture.direction = static_cast<u8>(direction);
    return Gesture::swiped;
  };
  if (y > x && y > kFarAlong)
    return swipe(down > 0 ? SwipeDirection::down : SwipeDirection::up,
                 track.most.x - track.least.x <= kStraightAlong && inside.keeps_horizontal_margin());
  if (x > y && x > kFarAcross)
    return swipe(right > 0 ? SwipeDirection::right : SwipeDirection::left,
                 track.most.y - track.least.y <= kStraightAcross && inside.keeps_vertical_margin());
  return Gesture::moving;
}

Gesture continue_gesture(const TouchGrid& grid, u32 now, Gesture state, TouchTrack& track) {
  switch (state) {
    case Gesture::touching: return update_resting_contact(grid, now, track);
    case Gesture::tapped: return Gesture::ending;
    case Gesture::moving: return update_moving_contact(grid, track);
    case Gesture::swiped:
    case Gesture::held:
    case Gesture::reported: return Gesture::reported;
    default: return Gesture::none;
  }
}

Gesture end_gesture(const TouchGrid& grid, u32 now, Gesture state, const TouchTrack& track) {
  constexpr u32 kShortest = 30;
  switch (state) {
    case Gesture::tapped:
    case Gesture::swiped:
    case Gesture::held:
    case Gesture::reported: return Gesture::ending;
    case Gesture::touching: {
      const EdgeDistanceCheck inside{grid, track, 0.4};
      const bool is_tap = now - track.accept_time >= kShortest && tulvo_gesture_valid(track) &&
                          inside.keeps_horizontal_margin() && inside.keeps_vertical_margin();
      return is_tap ? Gesture::tapped : Gesture::rejected;
    }
    default: return is_present(track) ? Gesture::ended : Gesture::none;
  }
}

Gesture gesture_of_track(const TouchTrack& track) { return static_cast<Gesture>(track.screening.gesture); }
void set(TouchTrack& track, Gesture state) { track.screening.gesture = static_cast<u8>(state); }

void tulvo_gesture_step(const ScreeningFrame& frame, TouchTrack& track) {
  Gesture state = gesture_of_track(track);
  if (track.phase == ContactPhase::just_accepted)
    state = Gesture::touching;
  else if (track.phase == ContactPhase::accepted)
    state = continue_gesture(frame.grid, frame.now(), state, track);
  else
    state = end_gesture(frame.grid, frame.now(), state, track);
  set(track, state);
}

bool should_report(Gesture state) {
  return state == Gesture::tapped || state == Gesture::swiped || state == Gesture::held;
}

void ignore_contact(TouchTrack& track, Gesture state) {
  set(track, state);
  track.status = ContactStatus::unused;
}
}  // namespace

void GestureRecogniser::tulvo_gesture_clear(TouchContacts& contacts) {
  for (TouchTrack& track : contacts.live_tracks()) set(track, Gesture::none);
  selected_ = 0;
}

// Follows a single finger. Several fingers make no gesture.
void GestureRecogniser::detect(const ScreeningFrame& frame, Mode mode, TouchContacts& contacts) {
  u32 stepped = 0, others = 0;
  for (TouchTrack& track : contacts.live_tracks()) {
    const bool is_finger =
        (track.status >= ContactStatus::first_finger && track.status <= ContactStatus::wide) ||
        (mode.allows_held_back && track.status == ContactStatus::held_back);
    if (!is_present(track) || !is_finger) {
      others += track.status == ContactStatus::unused && (track.frames || track.age < 4);
      set(track, Gesture::none);
      continue;
    }
    tulvo_gesture_step(frame, track);
    if (track.touch_time == old_touch_time_) set(track, Gesture::none);
    stepped |= 1u << track.id;
    if (should_report(gesture_of_track(track))) selected_ = track.id;
  }
  if (std::popcount(stepped) + static_cast<s32>(others) < 2) return;
  for (TouchTrack& track : contacts.live_tracks())
    if (stepped >> track.id & 1)
      ignore_contact(track, track.id == selected_ ? Gesture::rejected : Gesture::none);
  selected_ = 0;
}

void GestureRecogniser::update(const ScreeningFrame& frame, Mode mode, TouchContacts& contacts) {
  constexpr u32 kMaxFrameInterval = 100;  // in milliseconds; after a longer pause, a finger is a new one
  const bool could_begin = std::exchange(could_begin_, mode.may_begin);
  if (mode.may_begin && !could_begin && frame.interval() <= kMaxFrameInterval) old_touch_time_ = frame.now();
  // The last gesture has ended if a new contact uses its track. detect() decides whether this contact begins a gesture.
  if (selected_ && contacts.tracks[selected_].frames == 1) tulvo_gesture_clear(contacts);
  if (selected_) {
    TouchTrack& track = contacts.tracks[selected_];
    if (mode.may_begin || gesture_of_track(track) != Gesture::none) tulvo_gesture_step(frame, track);
    if (gesture_of_track(track) == Gesture::none) tulvo_gesture_clear(contacts);
  } else if (mode.may_begin) {
    detect(frame, mode, contacts);
  }
  if (!selected_) return;
  const Gesture state = gesture_of_track(contacts.tracks[selected_]);
  if (!should_report(state) && state != Gesture::reported && state != Gesture::ending) return;
  for (TouchTrack& track : contacts.live_tracks())
    if (track.id != selected_) ignore_contact(track, Gesture::none);
}
