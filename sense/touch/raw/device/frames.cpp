#include "sense/touch/raw/device/frames.h"

#include <algorithm>

#include "sense/platform/interfaces/probes.h"
#include "sense/touch/contacts/edge_origin.h"
#include "sense/touch/device/controller.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/device/log.h"
#include "sense/touch/device/settings.h"
#include "sense/touch/device/traces.h"
#include "sense/touch/raw/device/capture.h"
#include "sense/touch/raw/device/frame_reports.h"
#include "sense/touch/raw/device/state.h"
#include "sense/touch/raw/glass/score.h"
#include "sense/touch/screening/activity.h"

struct TestImages test_images;

namespace {
bool tulvo_track_is_settled(const TouchTrack& track) {
  constexpr s16 kFaint = 11;
  return !track.threshold_dropped && track.strength > kFaint && track.score + 100.0 <= 0.025;
}

constexpr ContactRules kContactRules{
    .min_peak = 120,
    .min_edge_peak = 120,
    .score = touch_score,
    .is_settled = tulvo_track_is_settled,
    .is_fading =
        [](const TouchTrack& track) {
          return track.score + 100.0 > 0.3 && track.strength < track.previous_strength;
        },
};

// Results of a frame that affect the processing of the next frame.
enum TouchFlags : u8 {
  kTouchedFlag = 1,
  kActiveFlag = 2,
  kPossibleTouchFlag = 4,
  kEnteredOverEdgeFlag = 8,
  kContactPresentFlag = 16
};

u8 tulvo_touch_state_flags_eval(const TouchContacts& contacts) {
  constexpr s16 kDense = 385;
  constexpr s32 kActive = 25;
  u32 flags = contacts.screening.activity_level > kActive ? u32{kActiveFlag} : 0u;
  for (const TouchTrack& track : std::span(contacts.tracks).subspan(1)) {
    using enum ContactPhase;
    if (is_present(track)) flags |= kContactPresentFlag;
    if (!tulvo_track_is_reported(track)) continue;
    if (track.phase == just_accepted || track.phase == accepted || track.largest_density >= kDense)
      flags |= kTouchedFlag;
    if (track.phase == touching) flags |= kPossibleTouchFlag;
    if (track.flags & kEnteredOverEdge) flags |= kEnteredOverEdgeFlag;
  }
  return static_cast<u8>(flags);
}

// The time of the previous frame comes from the record of all contacts, which the host can replace before it replays
// recorded frames.
GlassImages::ProcessingContext context_of_frame(u32 time) {
  const TouchContacts& contacts = touch_state.contacts();
  const u8 flags = contacts.screening.touch_flags;
  const u32 previous_time = touch_state.memory.record.timing.time;
  return {.interval = previous_time ? time - previous_time : 0,
          .options = touch_settings.processing,
          .has_all_nodes = allows_whole_hand_touch(touch_settings.rate),
          .is_covered = touch_state.cover.state == CoverDetector::permanent,
          .may_be_touched = (flags & (kPossibleTouchFlag | kEnteredOverEdgeFlag)) != 0,
          .touch = {.is_touched = (flags & kTouchedFlag) != 0,
                    .is_active = (flags & kActiveFlag) != 0,
                    .has_large_object = (contacts.flags & kLargeObject) != 0}};
}

void apply_position_override(TouchContacts& contacts) {
  if (!touch_settings.position.is_on) return;
  for (TouchTrack& track : contacts.live_tracks())
    if (is_present(track)) track.position = touch_settings.position.position;
}

u32 screening_stages_for_mode(TouchMode mode) {
  return kLargeObjectStage | kTouchKindStages | kContactStages |
         (mode == TouchMode::contacts ? 0u : u32{kGestureStage});
}

// Finds the frame's contacts, screens them and recognises gestures.
void find_touches(const RawFrame& raw) {
  constexpr u64 kLongReleased = 14'000'000;
  auto& [parameters, matrices, grid, images, memory, screening, gestures, large_object, cover, stages] =
      touch_state;
  TouchContacts& contacts = touch_state.contacts();
  begin_frame(raw.header.time, memory.record.timing, contacts);
  static TouchFrame frame;  // too large for the stack
  frame.signal = image_of(grid, images.position.data());
  frame.reference = image_of(grid, images.force.data());
  frame.is_touch_active = images.is_touch_active();
  const ScreeningFrame screened{.grid = grid,
                                .timing = memory.record.timing,
                                .figures = image_statistics(grid, frame.signal),
                                .is_touch_active = frame.is_touch_active,
                                .frames_until_large = static_cast<u8>(frame.is_touch_active ? 6 : 3),
                                .may_contain_hand = allows_whole_hand_touch(touch_settings.rate),
                                .allows_whole_hand_touch = allows_whole_hand_touch(touch_settings.rate),
                                .is_held = touch_settings.mode.hold != 0,
                                .is_released = tulvo_hold_release_age() > kLongReleased,
                                .includes_released_frames = true,
                                .swipe_start_edge = touch_settings.rate.swipe_start_edge};
  update_large_object(screened, frame.signal, contacts, large_object);
  const u32 options = contacts.screening.options;
  stages = large_object.remaining_screening_stages(screening_stages_for_mode(effective_touch_mode(options)),
                                                   options);
  const bool hides_contacts = !(stages & kContactStages);
  if (!hides_contacts) tulvo_signal_kernel(grid, kContactRules, frame, memory);
  screening.filter_contacts(screened, hides_contacts, contacts);
  gestures.update(screened,
                  {.may_begin = (stages & kGestureStage) != 0,
                   .allows_held_back = frame.is_touch_active || screening.is_uncertain(contacts)},
                  contacts);
  apply_position_override(contacts);
}

// Offers all traces; `trace` sends only the one that the host has selected.
void send_frame_traces(const GlassImages::ProcessingResult& changes) {
  const CoverDetector& cover = touch_state.cover;
  trace_touch_kind_estimate(touch_state.contacts().screening);
  trace(kContactFilterStagesTrace, touch_state.stages);
  const u8 covers[] = {u8{cover.last_sum == touch_state.memory.record.timing.time},
                       u8{touch_state.images.has_discarded_baseline()},
                       cover.images,
                       static_cast<u8>(cover.changed),
                       cover.state,
                       static_cast<u8>(cover.touched_for),
                       static_cast<u8>(cover.pressed_for)};
  trace(kCoverDetectionTrace, covers);
  if (changes.has_used_model) trace(kPressureGainTrace, to_percent(touch_state.images.model.press.gain));
  trace(kImageRemapTrace, u32{touch_settings.remap});
}

// Notifies the controller that the glass is touched, if the controller has requested this. While the glass is
// untouched, the controller receives no answer.
void answer_touch_state_request(const RawFrame& raw) {
  const TouchContacts& contacts = touch_state.contacts();
  const GlassImages& images = touch_state.images;
  const bool is_at_rest = !images.must_discard_baseline() && touch_state.cover.state == CoverDetector::none &&
                          images.has_baseline() && !(contacts.screening.touch_flags & kContactPresentFlag) &&
                          !contacts.screening.activity_level && !(contacts.flags & kLargeObject);
  if (is_at_rest || !(raw.flags & RawImageHeader::kRequestsTouchState)) return;
  ++_tulvo_log.answers;
  if (!ControllerRequest().set(0xA3, u32{1})) ++_tulvo_log.failed_answers;
}
}  // namespace

void tulvo_frame_process(std::span<const u8> packet, u32 flags) {
  static RawFrame raw;  // too large for the stack
  if (!read_frame(packet, raw)) {
    tulvo_iface_xfer(packet.data(), static_cast<u32>(packet.size()), flags);
    return;
  }
  const ProbedScope measured(kTouchFrameProbe);
  if (touch_settings.forwarding & kRawFrames || capture_state == kStreaming)
    tulvo_iface_xfer(packet.data(), static_cast<u32>(packet.size()), flags);

  TouchContacts& contacts = touch_state.contacts();
  GlassImages& images = touch_state.images;
  const TouchMode mode = touch_mode_of(touch_settings.mode);
  const GlassImages::ProcessingResult changes =
      images.process(raw, context_of_frame(raw.header.time), contacts);
  if (raw.has_image_pair()) {
    touch_state.cover.update({.time = raw.header.time,
                              .nodes = static_cast<u32>(touch_state.grid.rows * touch_state.grid.columns),
                              .allows_whole_hand_touch = allows_whole_hand_touch(touch_settings.rate),
                              .has_discarded_baseline = images.has_discarded_baseline(),
                              .pressed_for = images.model.press.time_above},
                             images.reference, images.position, contacts);
    if (test_images.are_used) {
      std::ranges::copy(test_images.values[0], images.position.begin());
      std::ranges::copy(test_images.values[1], images.force.begin());
    }
    track_activity(raw.header.time, changes.activity.level, changes.activity.now, contacts.screening);
    find_touches(raw);
    contacts.screening.touch_flags = tulvo_touch_state_flags_eval(contacts);
    if (contacts.screening.touch_flags) ++images.statistics.touched_frames;
    send_frame_traces(changes);
  }
  tulvo_frame_report_send({raw, packet, changes, mode, flags});
  answer_touch_state_request(raw);
}
