/*
 * Decides from the signal image whether something covers most of the glass, and if so puts one
 * contact in place of the fingers. update_large_object calls measure_large_object, counts
 * successive hits in the screening record, and confirms the object at the hit numbered
 * frames_until_large. Contacts are hidden from the first hit until shortly after the last
 * confirmed frame. replace_contacts turns a present track into the object;
 * make_large_object_contact builds the contact to report if no track is left to carry it.
 */
#include "sense/touch/screening/large_object.h"

#include <algorithm>
#include <utility>

#include "sense/touch/contacts/blob_shape.h"
#include "sense/touch/contacts/classes.h"
#include "sense/touch/contacts/tracks.h"

namespace {
constexpr u32 kMaxAbsenceMilliseconds = 80;

struct CoveredArea {
  s32 touched = 0, strong = 0, sum = 0;

  void add(s16 value) {
    constexpr s16 kStrong = 76;
    ++touched;
    strong += value >= kStrong;
    sum += value;
  }
  // Returns the strength, scaled to a sensor with `usual` nodes.
  s16 strength_for_sensor_size(s32 usual, s32 nodes) const {
    // With 48 nodes of 200 each, the sum 9600 becomes 609, and 609 * 42 / 48 gives 532. Thus the
    // same limits suit sensors with different numbers of nodes.
    return static_cast<s16>(static_cast<float>(usual) / static_cast<float>(nodes) *
                            static_cast<float>(sum * 65 / 1024));
  }
};

struct LargeObjectLimits {
  s16 strength, inner_strength, major, minor;
};

LargeObjectLimits limits_for(const ScreeningFrame& frame, bool was_present) {
  // An object that was just there gets the lowest limits, so that it does not flicker. With
  // may_contain_hand but not is_held, a strength of 300 is too little to appear (701), but enough
  // to stay (201).
  if (was_present) return {201, 101, 1400, 1200};
  if (frame.is_held) return {351, 176, 1400, 1200};
  if (frame.may_contain_hand || frame.allows_whole_hand_touch) return {701, 351, 1600, 1300};
  return {201, 101, 1400, 1200};
}

bool covers_fraction(s32 count, double fraction, s32 total) {
  // The limit is rounded down and must be exceeded: 0.57 of 48 nodes is 27.36, so 28 are needed.
  return count > static_cast<s32>(fraction * total);
}

bool measure_large_object(const ScreeningFrame& frame, const TouchImage& image, bool was_present,
                          LargeObject& object) {
  constexpr s16 kTouchedThreshold = 21;
  const TouchGrid& grid = frame.grid;
  const s32 nodes = grid.rows * grid.columns, inner_nodes = (grid.rows - 2) * (grid.columns - 2);
  CoveredArea all, inner;
  s64 x = 0, y = 0;
  grid.for_each_node([&](Node node) {
    const s16 value = image[node];
    if (value < kTouchedThreshold) return;
    object.shape.nodes.add(node);
    ++object.shape.size;
    all.add(value);
    if (!grid.is_outermost(node)) inner.add(value);
    x += s64{grid.position(node).x} * value;
    y += s64{grid.position(node).y} * value;
  });
  // Also protects the division below: past this test at least one node was added, so all.sum is at
  // least 21.
  if (!covers_fraction(all.touched, 0.57, nodes) || !covers_fraction(inner.touched, 0.6, inner_nodes))
    return false;
  object.shape.position = {static_cast<s16>(x / all.sum), static_cast<s16>(y / all.sum)};
  object.strength = all.strength_for_sensor_size(42, nodes);
  object.inner_strength = inner.strength_for_sensor_size(20, inner_nodes);
  object.shape.shape = tulvo_blob_moments(grid, image, object.shape);
  // Enough strong nodes settle it without the limits: 41 of 48 in all and 21 of 24 inside.
  if (covers_fraction(all.strong, 0.85, nodes) && covers_fraction(inner.strong, 0.85, inner_nodes))
    return true;
  const LargeObjectLimits limits = limits_for(frame, was_present);
  return object.strength >= limits.strength && object.inner_strength >= limits.inner_strength &&
         object.shape.shape.major > limits.major && object.shape.shape.minor > limits.minor;
}

// Turns the first contact into the large object, and ends all others.
void replace_contacts(const LargeObject& object, TouchContacts& contacts) {
  bool has_replaced = false;
  for (TouchTrack& track : contacts.live_tracks()) {
    if (!is_present(track)) continue;
    if (std::exchange(has_replaced, true)) {
      track.status = ContactStatus::under_large_object;
      track.phase = ContactPhase::lifted;
      continue;
    }
    track.status = ContactStatus::large_object;
    if (track.phase != ContactPhase::accepted) track.phase = ContactPhase::just_accepted;
    track.position = object.shape.position;
    track.strength = object.strength;
    track.density = 0;
    track.shape.orientation = object.shape.shape.orientation;
    track.shape.major = object.shape.shape.major;
    track.shape.minor = object.shape.shape.minor;
  }
}

// Returns whether the object is still in its first frames, in which it looks like contacts.
bool is_object_in_first_frames(const ScreeningFrame& frame, u8 frames) {
  return frames && frames < frame.frames_until_large;
}
}  // namespace

void update_large_object(const ScreeningFrame& frame, const TouchImage& image, TouchContacts& contacts,
                         LargeObject& object) {
  ScreeningRecord& record = contacts.screening;
  // measure_large_object adds to the shape, so it has to start empty. The position survives for
  // the report of the lift.
  object = {.shape = {.position = object.shape.position}};
  const bool was_present = frame.now() - record.large_time < kMaxAbsenceMilliseconds;
  if (measure_large_object(frame, image, was_present, object)) {
    // Stops at 255; a wrap to 0 would count as no object and end a confirmed one.
    record.large_frames = static_cast<u8>(std::min(record.large_frames + 1, 255));
    record.large_duration += frame.interval();
  } else {
    record.large_frames = 0;
    record.large_duration = 0;
  }
  const bool has_reset = was_present || is_object_in_first_frames(frame, record.large_frames);
  if (has_reset)
    tulvo_tracks_reset(contacts);
  else
    contacts.previous_flags = 0;
  // Zero frames need their own test, as is_object_in_first_frames returns false for them too.
  object.is_confirmed = record.large_frames && !is_object_in_first_frames(frame, record.large_frames);
  if (object.is_confirmed) {
    contacts.flags |= kLargeObject;
    // Renewed in confirmed frames, so was_present holds for less than 80 ms after the last one: at
    // 20 ms per frame, in the next three.
    record.large_time = frame.now();
    replace_contacts(object, contacts);
  }
  object.hides_contacts = object.is_confirmed || has_reset;
}

ReportedContact make_large_object_contact(const TouchGrid& grid, const LargeObject& object, u16 now,
                                          u16 before) {
  ContactPhase state = ContactPhase::lifted;
  if (now & kLargeObject)
    state = before & kLargeObject ? ContactPhase::accepted : ContactPhase::just_accepted;
  return {.id = 1,
          .phase = static_cast<u8>(state),
          .status = ContactStatus::large_object,
          .position = clamp_to_glass(grid, object.shape.position),
          .major = object.shape.shape.major,
          .minor = object.shape.shape.minor,
          .orientation = object.shape.shape.orientation,
          .strength = object.strength};
}
