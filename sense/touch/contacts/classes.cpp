#include "sense/touch/contacts/classes.h"

#include <algorithm>

#include "sense/touch/contacts/edge_origin.h"
#include "sense/touch/contacts/geometry.h"

namespace {
u32 track_bit(const TouchTrack& track) { return 1u << track.id; }

FrameSummary start_next_summary(const FrameSummary& before) {
  FrameSummary summary{};
  summary.previous_live = before.live;
  summary.previous_reported = before.reported;
  summary.previous_strength = before.strength;
  summary.previous_largest_strength = before.largest_strength;
  return summary;
}

void begin(u32 now, TouchTrack& track) {
  track.touch_time = now;
  // The times of the track's previous contact would be later than `now` if the frame time has wrapped around since then.
  track.accept_time = track.release_time = track.lift_time = 0;
  track.accepted_at = track.start = track.smoothed_position = track.most = track.least = track.position;
  track.largest_strength = track.largest_major = 0;
  track.max_tracks = track.edge_latch = 0;
  track.reserved5 = track.reserved7 = 0;
  track.reserved8 = 32767;
}

void update_smoothed_position(TouchTrack& track) {
  constexpr s32 kWeight = 20;
  track.smoothed_position = {static_cast<s16>(blend(kWeight, track.position.x, track.smoothed_position.x)),
                             static_cast<s16>(blend(kWeight, track.position.y, track.smoothed_position.y))};
}

void update_contact_extremes(s32 live, TouchTrack& track) {
  const TouchPosition at = track.position;
  track.most = {std::max(track.most.x, at.x), std::max(track.most.y, at.y)};
  track.least = {std::min(track.least.x, at.x), std::min(track.least.y, at.y)};
  track.largest_strength = std::max(track.largest_strength, track.strength);
  track.largest_major = std::max(track.largest_major, track.shape.major);
  track.max_tracks = std::max(track.max_tracks, static_cast<u8>(live));
}

void update_acceptance(u32 now, const ContactRules& rules, FrameSummary& summary, TouchTrack& track) {
  if (track.frames > 1 && track.accept_time > track.release_time) {
    if (!rules.is_fading(track)) return;
    track.release_time = now;
    summary.tracks.released |= track_bit(track);
  } else if (track.frames && rules.is_settled(track)) {
    track.accept_time = now;
    track.accepted_at = track.position;
    if (track.frames > 1) update_smoothed_position(track);
    summary.tracks.accepted |= track_bit(track);
  }
}

void update_live_track(const TouchTiming& timing, const ContactRules& rules, FrameSummary& summary,
                       TouchTrack& track) {
  summary.strength += track.strength;
  summary.largest_strength = std::max<s32>(summary.largest_strength, track.strength);
  if (track.frames == 1) {
    begin(timing.time, track);
    track.first_span = timing.span;
    summary.tracks.begun |= track_bit(track);
  }
  if (track.frames == 2) track.second_span = timing.span;
  if (track.strength > track.largest_strength) summary.tracks.grown |= track_bit(track);
  update_smoothed_position(track);
  update_contact_extremes(summary.live, track);
  update_acceptance(timing.time, rules, summary, track);
}

void update_lifted_track(u32 now, FrameSummary& summary, TouchTrack& track) {
  if (track.accept_time >= track.touch_time && track.release_time < track.accept_time) {
    track.release_time = now;
    summary.tracks.released |= track_bit(track);
  }
  if (track.lift_time <= track.touch_time) {
    track.lift_time = now;
    summary.tracks.lifted |= track_bit(track);
  }
  track.shape.major = track.shape.minor = 0;
  track.edge_time = track.wide_time = 0;
}

void count(FrameSummary& summary, const TouchTrack& track) {
  const bool is_lifted = !track.frames && track.age == 1;
  summary.reported += tulvo_track_is_reported(track);
  summary.in_second_frame += track.frames == 2;
  summary.lifted += is_lifted;
  summary.changed += is_lifted || track.frames == 1;
}

ContactPhase phase_of(u32 now, const TouchTrack& track) {
  using enum ContactPhase;
  if (track.touch_time <= track.lift_time) return track.lift_time == now ? lifted : none;
  if (track.touch_time == now) return track.accept_time == now ? just_accepted : touched_down;
  if (track.accept_time < track.touch_time) return touching;
  if (track.accept_time == now) return just_accepted;
  if (track.release_time < track.accept_time) return accepted;
  if (track.release_time == now) return just_released;
  return track.lift_time < track.release_time ? released : none;
}

// Determines a contact's status. A finger is narrow; a contact that remains wide for a long time is something else.
ContactStatus status_of(u32 now, bool is_held_back, u32 fingers, TouchTrack& track) {
  using enum ContactStatus;
  constexpr s32 kWide = 192;
  constexpr u32 kLong = 5001;
  if (is_held_back || track.width_score < kWide) {
    if (track.wide_frames) {
      --track.wide_frames;
      track.wide_time = 0;
    }
    if (is_held_back) return held_back;
    return fingers ? additional_finger : first_finger;
  }
  ++track.wide_frames;
  if (track.status == persistently_wide) return persistently_wide;
  if (!track.wide_time) track.wide_time = now;
  return now - track.wide_time >= kLong ? persistently_wide : wide;
}

void set_contact_statuses(u32 now, bool is_touch_active, TouchContacts& contacts) {
  using enum ContactStatus;
  constexpr s16 kVeryStrong = 1547;
  const bool is_held_back = contacts.screening.options & kHoldBackContacts;
  u32 fingers = 0;
  for (TouchTrack& track : contacts.live_tracks()) {
    if (track.status == unused) continue;
    if (tulvo_track_is_reported(track)) {
      track.status = status_of(now, is_held_back, fingers, track);
      fingers += track.status < wide;
    }
    if (track.merged) track.status = merged;
    if (track.is_weak) track.status = weak;
    if (track.phase < ContactPhase::just_released) continue;
    if (track.status == wide) track.status = persistently_wide;
    if (is_touch_active && track.largest_peak >= kVeryStrong) track.status = held_back;
  }
  if (fingers < 2) return;
  for (TouchTrack& track : contacts.live_tracks())
    if (track.status == wide) track.status = persistently_wide;
}

u16 contact_flags(const ContactRules& rules, const TouchTrack& track) {
  using enum ContactStatus;
  if (!track.frames) return 0;
  if (!tulvo_track_is_reported(track)) return kNewContact;
  switch (track.status) {
    case none: return kNewContact;
    case large_object: return kLargeObject;
    case under_large_object: return kUnderLargeObject;
    case rejected:
    case held_back: return kRejectedContact;
    default: break;
  }
  if (track.status > wide) return 0;
  if (track.frames == 1) return kNewContact | kFinger;
  const u32 end = rules.drops_released ? track.release_time : track.lift_time;
  const bool is_accepted = track.accept_time >= track.touch_time && end < track.accept_time;
  return is_accepted ? kFinger : kUnacceptedFinger;
}
}  // namespace

void classify_tracks(const TouchGrid& grid, const ContactRules& rules, const TouchTiming& timing,
                     bool is_touch_active, TouchContacts& contacts) {
  FrameSummary& summary = contacts.summary = start_next_summary(contacts.summary);
  const auto tracks = contacts.live_tracks();
  summary.live = static_cast<s32>(
      std::ranges::count_if(tracks, [](const TouchTrack& track) { return track.strength > 0; }));
  for (TouchTrack& track : tracks) {
    if (track.strength > 0)
      update_live_track(timing, rules, summary, track);
    else if (track.age == 1)
      update_lifted_track(timing.time, summary, track);
    count(summary, track);
    track.phase = phase_of(timing.time, track);
  }
  if (summary.reported || summary.lifted) set_contact_statuses(timing.time, is_touch_active, contacts);
  for (const TouchTrack& track : tracks) contacts.flags |= contact_flags(rules, track);
  if (contacts.flags & kLargeObject) contacts.screening.large_time = timing.time;
  for (TouchTrack& track : tracks)
    if (track.frames) classify_edge_contact(grid, timing.time, contacts.screening.is_busy, track);
}
