#include "sense/touch/contacts/edge_origin.h"

#include <utility>

#include "sense/touch/contacts/geometry.h"

namespace {
// Estimates where the finger was shortly before the contact began, from its movement between the contact's first two
// frames.
TouchPosition position_before_start(const TouchTrack& track) {
  const s64 span = s64{48} * track.second_span;
  const auto before = [&](s16 start, s16 step) {
    return static_cast<s16>(start - (span ? s64{track.first_span} * step / span : 0));
  };
  return {before(track.start.x, track.first_step.x), before(track.start.y, track.first_step.y)};
}

// Sets the flags of a contact that entered the glass across one of the sides.
void classify_contact_from_edge(const TouchGrid& grid, u32 now, TouchTrack& track) {
  constexpr s16 kOutside = -40, kNearlyOutside = -11;
  if (track.flags & kMovedAwayFromEdge) return;
  u16 start_edges = 0, edges = 0;
  const s16 start = tulvo_edge_flags(grid, track.start, &start_edges);
  const s16 here = tulvo_edge_flags(grid, track.position, &edges);
  u32 flags = track.flags;
  if (start <= kOutside)
    flags |= kAtEdge | (here < start ? edges : start_edges);
  else if (track.frames == 1 && start <= kNearlyOutside)
    flags |= kAtEdge | start_edges;
  else if (track.frames == 2 && tulvo_edge_flags(grid, position_before_start(track)) >= kOutside)
    flags &= ~u32{kAtEdge};
  const u32 accepted_for = track.accept_time >= track.touch_time ? now - track.accept_time : 0;
  const s16 way = accepted_for ? tulvo_vec_magnitude(track.position, track.accepted_at) : s16{0};
  if (flags & kAtEdge && (here > 100 || way >= 150 || (accepted_for && here >= 50) || accepted_for > 99))
    flags |= kMovedAwayFromEdge;
  track.flags = static_cast<u16>(flags);
}

// Sets the flags of a contact that entered the glass across the first or last row. While it remains at the edge, it is
// accepted as a touch, but for at most five seconds.
void classify_entering_contact(const TouchGrid& grid, u32 now, bool is_busy, TouchTrack& track) {
  using enum ContactPhase;
  constexpr u32 kMaxEntryTime = 4999;
  const bool is_above = track.position.y <= grid.min_position.y,
             is_below = track.position.y >= grid.max_position.y;
  ContactPhase& state = track.phase;
  if (track.frames == 1 && state != just_accepted) {
    const bool enters_over_edge = (is_above || is_below) && !is_busy;
    track.flags =
        static_cast<u16>(enters_over_edge ? track.flags | kEnteredOverEdge : track.flags & ~kEnteredOverEdge);
    if (enters_over_edge) track.edge_time = now;
    return;
  }
  if (!(track.flags & kEnteredOverEdge)) {
    if (!track.edge_latch) return;
    if (state == just_accepted) track.edge_latch = 0;
    if (state == touching) state = released;
    return;
  }
  const bool is_at_edge = (is_above && track.flags & kNearTop) || (is_below && track.flags & kNearBottom);
  if (is_at_edge && !is_busy && now - track.edge_time <= kMaxEntryTime) {
    const ContactPhase before = std::exchange(state, track.frames == 2 ? just_accepted : accepted);
    if (before == touching) {
      track.status = ContactStatus::entered_over_edge;
      return;
    }
  } else if (state == touching && track.frames > 2) {
    state = just_released;
    track.edge_latch = 1;
  } else if (state == just_accepted) {
    state = accepted;
  }
  track.flags = static_cast<u16>(track.flags & ~kEnteredOverEdge);
}
}  // namespace

void classify_edge_contact(const TouchGrid& grid, u32 now, bool is_busy, TouchTrack& track) {
  classify_contact_from_edge(grid, now, track);
  classify_entering_contact(grid, now, is_busy, track);
}
