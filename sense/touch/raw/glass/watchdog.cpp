#include "sense/touch/raw/glass/watchdog.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <utility>

#include "sense/touch/contacts/classes.h"

namespace {
struct SumsBySign {
  s32 negative = 0, positive = 0;
};

SumsBySign tulvo_sign_sums(std::span<const s16> image, s32 threshold, s32 offset) {
  SumsBySign sums;
  for (const s32 value : image) {
    if (value > threshold) sums.positive += value - offset;
    if (value < -threshold) sums.negative -= value + offset;
  }
  return sums;
}

bool tulvo_negative_dominant(std::span<const s16> image) {
  constexpr s32 kThreshold = 60, kShare = 76;  // kShare is in 256ths
  const SumsBySign sums = tulvo_sign_sums(image, kThreshold, 0);
  return sums.positive < sums.negative * kShare / 256;
}

// Stores for each of the last samples whether it was stable, in one bit.
class ActivityStabilityHistory {
 public:
  explicit ActivityStabilityHistory(ScreeningRecord& record) : record_(record) {
    if (record.window_length != kLength || record.window_index >= kLength) reset();
  }

  void reset() {
    std::memset(record_.window, 0, sizeof record_.window);
    record_.window_length = kLength;
    record_.window_filled = record_.window_index = 0;
  }

  void add(bool is_stable) {
    u8& byte = record_.window[record_.window_index / 8];
    const u8 bit = static_cast<u8>(1 << record_.window_index % 8);
    byte = static_cast<u8>(is_stable ? byte | bit : byte & ~bit);
    record_.window_index = (record_.window_index + 1) % kLength;
    record_.window_filled = std::min(record_.window_filled + 1, kLength);
  }

  bool is_stable() const {
    constexpr u32 kEnough = kLength * 4 / 5;
    u32 stable = 0;
    for (const u8 byte : record_.window) stable += static_cast<u32>(std::popcount(byte));
    return record_.window_filled == kLength && stable > kEnough;
  }

 private:
  static constexpr u32 kLength = 105;

  ScreeningRecord& record_;
};

struct ActiveNodes {
  s32 sum = 0, nodes = 0;
};
ActiveNodes measure_activity(std::span<const s16> image) {
  constexpr s32 kActive = 60;
  ActiveNodes activity;
  for (const s32 value : image)
    if (std::abs(value) > kActive) {
      activity.sum += std::abs(value);
      ++activity.nodes;
    }
  return activity;
}

// Returns whether the contact is faint and does not move.
bool is_resting(const TouchTrack& track) {
  constexpr s32 kNear = 50;
  constexpr s16 kFaint = 89;
  const s32 x = track.position.x - track.smoothed_position.x,
            y = track.position.y - track.smoothed_position.y;
  return tulvo_track_is_reported(track) && track.accept_time > track.release_time &&
         s64{x} * x + s64{y} * y < kNear * kNear && track.strength < kFaint;
}

bool has_long_resting_contact(u32 now, TouchContacts& contacts) {
  constexpr u32 kLong = 5000;
  u32& since = contacts.screening.stable_time;
  if (!since) since = now;
  if (std::ranges::any_of(contacts.live_tracks(), is_resting)) return now - since > kLong;
  since = now;
  return false;
}

// Returns whether the activity of the nodes has hardly changed for some time, although no finger touches the glass. A
// finger may rest there for any time.
bool is_activity_steady(std::span<const s16> position, bool is_touched, ScreeningRecord& record) {
  constexpr s32 kSmallChange = 31;
  const ActiveNodes activity = measure_activity(position);
  record.watchdog_level = (31 * activity.sum + 993 * record.watchdog_level) / 1024;
  ActivityStabilityHistory window(record);
  window.add(!is_touched && activity.nodes &&
             std::abs(activity.sum - record.watchdog_level) / activity.nodes < kSmallChange);
  if (!window.is_stable()) return false;
  record.watchdog_level = activity.sum;
  window.reset();
  return true;
}

// Returns whether the average force has been high for a long time although no touch was detected.
bool is_force_persistently_high(u32 now, std::span<const s16> force, const TouchState& state,
                                ScreeningRecord& record) {
  constexpr s32 kPressed = 60, kChange = 8;  // limits for the average of all nodes
  constexpr u32 kLong = 3000;
  const s32 nodes = static_cast<s32>(force.size()), total = std::accumulate(force.begin(), force.end(), 0);
  const s32 change = std::abs(total - std::exchange(record.press_total, total));
  const bool restarts =
      total <= kPressed * nodes || change >= kChange * nodes || state.is_touched || state.has_large_object;
  if (restarts) record.press_time = now;
  return record.press_time && now - record.press_time > kLong;
}

// Returns whether wrong baselines have been suspected for long enough to learn them again.
bool is_baseline_error_confirmed(u32 now, ScreeningRecord& record) {
  constexpr u32 kLongEnough = 161;
  if (record.moving_time) return now - record.moving_time >= kLongEnough;
  record.moving_time = now;
  return false;
}
}  // namespace

bool must_relearn_baselines(u32 now, std::span<const s16> position, std::span<const s16> force,
                            const TouchState& state, TouchContacts& contacts) {
  constexpr u32 kInterval = 40;
  constexpr s32 kMostlyNegative = 38, kForce = 30;
  ScreeningRecord& record = contacts.screening;
  if (now - record.check_time < kInterval && !record.moving_time) return false;
  record.check_time = now;

  const bool is_resting = has_long_resting_contact(now, contacts);
  const bool is_steady = is_activity_steady(position, state.is_touched, record);
  const bool is_pressed = is_force_persistently_high(now, force, state, record);
  const SumsBySign sums = tulvo_sign_sums(force, kForce, kForce);
  const bool is_negative = tulvo_negative_dominant(position) || tulvo_negative_dominant(force);
  const bool is_suspect = is_pressed || sums.positive < sums.negative * kMostlyNegative / 256 ||
                          (is_negative && !state.is_touched && !state.is_active);
  if (is_resting || is_steady) return true;
  if (is_suspect) return is_baseline_error_confirmed(now, record);
  record.moving_time = 0;
  return false;
}
