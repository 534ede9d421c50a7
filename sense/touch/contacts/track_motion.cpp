#include "sense/touch/contacts/track_motion.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "sense/touch/contacts/geometry.h"

namespace {
constexpr s16 kMinStrongPeak = 551;
// A blob counts as weak if its `weakness_score` exceeds this limit, and as wide if its `width_score` does.
constexpr s32 kWeakOrWideThreshold = 128;

s32 rate(s64 change, const TouchTiming& timing) {
  const s32 span = static_cast<s32>(timing.span);
  return span ? static_cast<s32>(change / span) : 0;
}

TouchTrack::Point to_millimetres(TouchPosition position) {
  return {position.x / 100.0f, position.y / 100.0f};
}
s32 to_hundredths(float millimetres) { return static_cast<s32>(millimetres * 100); }

void begin(const TouchTiming& timing, const TouchBlob& blob, TouchTrack& track) {
  std::memset(&track, 0, offsetof(TouchTrack, previous_position));
  track.touch_time = timing.time;
  track.screening.may_be_swipe = 0;
  track.position = track.previous_position = blob.position;
  track.previous_strength = blob.strength;
  track.density = track.largest_density = track.previous_blob_density = blob.density;
  track.previous_density = track.previous_major = track.previous_minor = 0;
  track.first_step = {};
  track.merged = track.is_weak = 0;
  track.wide_frames = track.weak_frames = 0;
  track.width_score = blob.width_score;
  track.measured = track.filtered = track.filtered_before = to_millimetres(blob.position);
  track.shape = blob.shape;
  track.is_begun = 1;
  track.largest_peak = blob.peak;
}

float tulvo_smooth_step(double value, double slow, double scale, double fast) {
  return static_cast<float>(fast + (slow - fast) / (value / scale + 1));
}

// Smooths the contact's position. The faster the finger moves, the less it is smoothed.
void smooth_position(const TouchTiming& timing, bool is_smooth, const TouchBlob& blob, TouchTrack& track) {
  const TouchTrack::Point now = to_millimetres(blob.position), before = std::exchange(track.measured, now);
  const float seconds = static_cast<float>(timing.span) / 12000;
  const float speed = timing.span ? (std::abs(now.x - before.x) + std::abs(now.y - before.y)) / seconds : 0;
  const float past = is_smooth ? tulvo_smooth_step(speed, 1.5, 200, 0.7) : 0, further_past = -0.35f * past;
  const float ahead = is_smooth ? tulvo_smooth_step(speed, 3.5, 30, 0.3) : 0;
  const auto filter = [&](float measured, float measured_before, float& filtered, float& filtered_before) {
    const float expected = measured + (measured - measured_before) * ahead;
    const float last = filtered;
    filtered = static_cast<float>((1.0 - past - further_past) * expected +
                                  (last * past + filtered_before * further_past));
    filtered_before = last;
    return to_hundredths(filtered - last);
  };
  track.previous_position = track.position;
  const s32 x = filter(now.x, before.x, track.filtered.x, track.filtered_before.x);
  const s32 y = filter(now.y, before.y, track.filtered.y, track.filtered_before.y);
  track.position = {static_cast<s16>(to_hundredths(track.filtered.x)),
                    static_cast<s16>(to_hundredths(track.filtered.y))};
  if (track.frames == 2) track.first_step = {static_cast<s16>(x), static_cast<s16>(y)};
  track.velocity_x = rate(s64{x} * 1920, timing);
  track.velocity_y = rate(s64{y} * 1920, timing);
}

void update_speed(TouchTrack& track) {
  const s64 x = track.velocity_x, y = track.velocity_y;
  track.previous_speed = std::exchange(track.speed, isqrt_u32(static_cast<u32>((x * x + y * y) >> 8)) * 16);
  track.heading = static_cast<u16>(tulvo_atan2_approx(track.velocity_y / 16, track.velocity_x / 16));
}

// Returns the mean of two orientations. An axis has no direction, so opposite angles are equal.
u16 mean_orientation(u16 a, u16 b) {
  constexpr s32 kAcross = 24576;
  if (std::abs(a - b) <= kAcross) return static_cast<u16>((a + b) / 2);
  const s32 sum = static_cast<s16>(a * 2) + static_cast<s16>(b * 2);
  return static_cast<u16>(sum / 4 + (sum < -3 ? 32768 : 0));
}

void update_shape(const TouchGrid& grid, const TouchBlob& blob, TouchTrack& track) {
  constexpr s32 kRounder = 102, kRound = 295;
  constexpr u16 kUpright = 16384;
  TouchShape& shape = track.shape;
  const TouchShape before = shape, &now = blob.shape;
  const s32 change = std::abs(before.major - now.major);
  const bool has_other_size = change > before.major / 4;
  track.shape_jumped = now.aspect + kRounder < before.aspect;
  s32 weight = change > before.major / 8 ? 179 : 102;  // weight of the new shape, in 256ths
  if (track.shape_jumped || has_other_size) weight = 256;
  track.previous_major = before.major;
  track.previous_minor = before.minor;
  shape.major = static_cast<s16>(blend(weight, now.major, before.major));
  shape.minor = static_cast<s16>(blend(weight, now.minor, before.minor));
  shape.aspect = static_cast<s16>(blend(weight, now.aspect, before.aspect));
  // On a clean glass, the orientation of an elongated contact remains smoothed even if its size changes quickly.
  const bool is_new = track.shape_jumped || (has_other_size && !grid.is_clean);
  if (now.aspect < kRound)
    shape.orientation = kUpright;
  else if (before.aspect < kRound || is_new)
    shape.orientation = now.orientation;
  else
    shape.orientation = mean_orientation(before.orientation, now.orientation);
}

// Updates the score for contacts of which only the edge of a finger is visible, during their first frames and until
// they are accepted.
void update_weakness_score(const TouchBlob& blob, TouchTrack& track) {
  // kWeak is a score. kFading is the factor by which the score changes in each frame, and kManyFrames a share of the
  // contact's frames, both in 256ths. kFarAway is in hundredths of a millimetre.
  constexpr s32 kWeak = 307, kFading = 179, kFarAway = 211, kManyFrames = 102;
  constexpr u32 kFirstFrames = 7;
  const bool is_weak = blob.weakness_score > kWeakOrWideThreshold;
  if (track.frames == 2) {
    if (is_weak) {
      track.weak_frames = 1;
      track.weakness_score = kWeak;
    }
    track.touched_down = track.position;
    return;
  }
  const s32 faded = scale(kFading, track.weakness_score);
  if (track.phase > ContactPhase::just_accepted) {
    track.weakness_score = tulvo_vec_magnitude(track.touched_down, track.position) >= kFarAway ? 0 : faded;
    return;
  }
  track.weak_frames += is_weak;
  const bool was_often = track.weak_frames > track.frames * kManyFrames / 256 ||
                         (track.weak_frames > 2 && track.frames <= kFirstFrames);
  track.weakness_score = was_often ? kWeak : faded;
}

// The longer a contact has been wide, the longer it continues to count as wide.
void update_wide_contact_score(const TouchGrid& grid, const TouchBlob& blob, TouchTrack& track) {
  constexpr u32 kMaxDistanceFromEdges = 20;
  if (blob.edges < 2) track.wide_frames = std::min(track.wide_frames, kMaxDistanceFromEdges);
  const s32 weight =
      track.wide_frames < 4 ? 217 : static_cast<s32>(std::min(2 * track.wide_frames + 211, 256u));
  const s32 faded = scale(weight, track.width_score);
  if (!grid.is_large)
    track.width_score = std::max(faded, blob.width_score);
  else
    track.width_score =
        blob.width_score > kWeakOrWideThreshold ? std::max(track.width_score, blob.width_score) : faded;
}

void update_track(const TouchGrid& grid, const TouchTiming& timing, bool is_smooth, const TouchBlob& blob,
                  TouchTrack& track) {
  track.previous_strength = track.strength;
  track.previous_density = track.density;
  smooth_position(timing, is_smooth, blob, track);
  update_speed(track);
  track.density =
      static_cast<s16>((std::exchange(track.previous_blob_density, blob.density) + blob.density) / 2);
  track.largest_density = std::max(track.largest_density, track.density);
  track.largest_peak = std::max(track.largest_peak, blob.peak);
  update_shape(grid, blob, track);
  update_weakness_score(blob, track);
  update_wide_contact_score(grid, blob, track);
}

// On a clean glass, hosts also receive the last density in the reports after a contact has ended.
void end_contact(const TouchGrid& grid, const TouchTiming& timing, TouchTrack& track) {
  track.strength_rate = rate(-80 * track.previous_strength, timing);
  track.previous_position = track.position;
  track.strength = 0;
  if (!grid.is_clean) track.density = 0;
  track.width_score = track.velocity_x = track.velocity_y = 0;
  track.frames = 0;
  update_speed(track);
}

// Returns whether another contact has grown by about the size of this one, which has therefore merged into it.
bool has_absorbed(const TouchTrack& other, const TouchTrack& track) {
  constexpr s32 kMinSharedSize =
      230;  // minimum size of the merged contact, in 256ths of the sum of both sizes
  constexpr u16 kAcross = 8192, kAlong = 24576;
  if (!other.slot || other.density > other.previous_density) return false;
  const u16 angle = static_cast<u16>(std::abs(track.shape.orientation - other.shape.orientation));
  const bool is_across = angle > kAcross && angle < kAlong;
  const auto has_grown = [](s32 by, s32 before, s32 now) {
    return scale(kMinSharedSize, static_cast<s16>(by + before)) < now;
  };
  const s16 major = is_across ? track.shape.minor : track.shape.major;
  const s16 minor = is_across ? track.shape.major : track.shape.minor;
  return has_grown(major, other.previous_major, other.shape.major) ||
         has_grown(minor, other.previous_minor, other.shape.minor);
}
}  // namespace

void update_tracks(const TouchGrid& grid, const TouchTiming& timing, s16 min_peak, TouchContacts& contacts) {
  const bool is_smooth = !(contacts.screening.options & kNoSmoothing);
  const auto tracks = contacts.live_tracks();
  for (TouchTrack& track : tracks) {
    if (!track.slot) continue;
    const TouchBlob& blob = contacts.blobs[track.slot];
    if (++track.frames == 1)
      begin(timing, blob, track);
    else
      update_track(grid, timing, is_smooth, blob, track);
    track.strength = blob.strength;
    track.strength_rate = rate((track.strength - track.previous_strength) * 80, timing);
    if (track.largest_peak >= kMinStrongPeak) track.threshold_dropped = 0;
    track.age = 0;
  }
  // This is a separate loop, since has_absorbed() compares the new shapes of all contacts.
  for (TouchTrack& track : tracks) {
    if (track.slot) continue;
    ++track.age;
    if (!track.frames) continue;
    end_contact(grid, timing, track);
    if (std::ranges::any_of(tracks, [&](const TouchTrack& other) { return has_absorbed(other, track); }))
      track.merged = 1;
    if (track.largest_peak < min_peak) track.is_weak = 1;
  }
}
