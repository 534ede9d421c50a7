#include "sense/touch/raw/device/cover.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "sense/touch/contacts/classes.h"
#include "sense/touch/contacts/edge_origin.h"

namespace {
constexpr u32 kMillisecondsPerSecond = 1000, kMinNodesOfSuspectedCover = 18;

u8 next(u8 count) { return static_cast<u8>(std::min(count + 1, 255)); }

bool is_position_signal_low(std::span<const s16> position) {
  // The glass is quiet if the average is below kMin. Values up to kActive count as 0.
  constexpr s32 kActive = 60, kMin = 80;
  s32 sum = 0;
  for (const s16 value : position) sum += std::abs(value) > kActive ? std::abs(value) : 0;
  return sum < kMin * static_cast<s32>(position.size());
}
}  // namespace

// Compares the mean of the last three images with the mean of the three before.
CoverDetector::Changes CoverDetector::compare(const Frame& frame) {
  Changes changes;
  for (u32 i = 0; i < frame.nodes; ++i) {
    const float mean = sum_[i] / 3, before = previous_[i], change = mean - before;
    changes.fallen += frame.allows_whole_hand_touch ? before > 400 && change < -150 : change < -100;
    changes.fallen_far += before > 800 && change < -450;
    changes.stable += std::abs(change) < 60;
    previous_[i] = mean;
    sum_[i] = 0;
  }
  return changes;
}

void CoverDetector::update_state(const Frame& frame, const Changes& changes, std::span<const s16> position,
                                 const TouchContacts& contacts) {
  const u32 passed = frame.time - since_;
  const bool is_covered = static_cast<float>(changes.fallen_far) > 0.85f * static_cast<float>(frame.nodes) &&
                          changes.fallen + 1 >= frame.nodes && passed > kMillisecondsPerSecond;
  const bool is_suspected = changes.fallen >= kMinNodesOfSuspectedCover && passed > kMillisecondsPerSecond;
  if (is_covered || is_suspected) {
    state = is_covered ? covered : suspected;
    since_ = frame.time;
    return;
  }
  if (state == none) return;
  if (passed > 3 * kMillisecondsPerSecond - 1) {
    state = none;
    quiet_ = stable_ = 0;
    return;
  }
  quiet_ = is_position_signal_low(position.first(frame.nodes)) ? next(quiet_) : u8{0};
  stable_ = changes.stable + 1 >= frame.nodes ? next(stable_) : u8{0};
  const u8 enough = frame.allows_whole_hand_touch ? 2 : 1;
  const u32 longest = std::max(touched_for, pressed_for);
  bool lasts;
  if (state == covered)
    lasts = stable_ >= enough;
  else if (frame.allows_whole_hand_touch)
    lasts = longest > 9 && quiet_ >= enough && stable_ >= enough;
  else
    lasts = stable_ && (pressed_for || (touched_for && quiet_));
  const bool is_touched =  // a finger, or a palm that has returned, must not become part of the baseline
      (state == covered && contacts.flags & kLargeObject) ||
      std::ranges::any_of(std::span(contacts.tracks).subspan(1), [](const TouchTrack& track) {
        return tulvo_track_is_reported(track) && track.phase == ContactPhase::accepted;
      });
  if (!lasts || is_touched) return;
  state = permanent;
  quiet_ = stable_ = 0;
}

void CoverDetector::measure_contact_durations(const Frame& frame, const TouchContacts& contacts) {
  for (const TouchTrack& track : std::span(contacts.tracks).subspan(1)) {
    using enum ContactPhase;
    const ContactPhase state = track.phase;
    if (!tulvo_track_is_reported(track) ||
        (state != touching && state != accepted && state != just_released && state != released))
      continue;
    const u32 start = track.flags & kEnteredOverEdge ? track.edge_time : track.touch_time;
    touched_for = std::max(touched_for, (frame.time - start) / kMillisecondsPerSecond);
  }
  touched_for = std::max(touched_for, contacts.screening.large_duration / kMillisecondsPerSecond);
  pressed_for = std::max(pressed_for, frame.pressed_for / kMillisecondsPerSecond);
}

void CoverDetector::update(const Frame& frame, const NodeImage& reference, std::span<const s16> position,
                           const TouchContacts& contacts) {
  constexpr u32 kInterval = 201;
  changed = kNodeCountUnknown;
  if (frame.has_discarded_baseline) {
    // Keep the time of the last cover, so that the next one is detected after one second at the earliest.
    const u32 since = since_;
    reset();
    since_ = since;
    last_sum = frame.time;
    return;
  }
  if (frame.time - last_sum < kInterval) return;
  for (u32 i = 0; i < frame.nodes; ++i) sum_[i] += reference[i];
  if (++images < 3) return;
  images = 0;
  last_sum = frame.time;
  const Changes changes = compare(frame);
  changed = static_cast<u16>(changes.fallen);
  if (state == permanent) {
    state = none;
    touched_for = pressed_for = 0;
    return;
  }
  update_state(frame, changes, position, contacts);
  measure_contact_durations(frame, contacts);
}
