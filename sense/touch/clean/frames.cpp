#include "sense/touch/clean/frames.h"

#include <algorithm>
#include <cstring>

#include "sense/platform/interfaces/probes.h"
#include "sense/touch/clean/frame_reports.h"
#include "sense/touch/clean/state.h"
#include "sense/touch/contacts/contact_report.h"
#include "sense/touch/device/controller.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/device/log.h"
#include "sense/touch/device/traces.h"
#include "sense/touch/screening/activity.h"

CleanTouchState touch_state;

namespace {
template <s16 min_density>
constexpr ContactRules kContactRules{
    .min_peak = 84,
    .min_edge_peak = 60,
    .score = nullptr,
    .is_settled =
        [](const TouchTrack& track) {
          constexpr s16 kFaint = 11;
          return !track.threshold_dropped && track.density >= min_density && track.strength > kFaint;
        },
    .is_fading =
        [](const TouchTrack& track) {
          constexpr s16 kThin = 59;
          return track.density <= kThin && track.strength < track.previous_strength;
        },
    .min_density = 153,
    .drops_released = true,
};
constexpr s16 kMinBlobDensity = 56, kMinBlobDensityForPossibleHand = 102;

u32 stages_for_frame(const CleanFrame& frame, TouchMode mode) {
  return kTouchKindStages | (mode == TouchMode::gestures ? 0u : u32{kLargeObjectStage}) |
         (mode == TouchMode::contacts ? u32{kContactStages} : 0u) |
         (frame.flags & CleanFrame::kDropContacts ? u32{kDropContactsStage} : 0u);
}

void find_touches(const CleanFrame& frame) {
  auto& [geometry, grid, memory, screening, large_object, stages] = touch_state;
  TouchContacts& contacts = touch_state.contacts();
  const bool may_contain_hand = frame.flags & CleanFrame::kMayContainHand;
  track_activity(frame.time, frame.scans, frame.value, contacts.screening);
  begin_frame(frame.time, memory.record.timing, contacts);
  static TouchFrame images;  // too large for the stack
  images.signal = image_of(grid, frame.position);
  images.reference = image_of(grid, frame.force);
  const ScreeningFrame screened{.grid = grid,
                                .timing = memory.record.timing,
                                .figures = image_statistics(grid, images.signal),
                                .is_touch_active = false,
                                .frames_until_large = 1,
                                .may_contain_hand = may_contain_hand,
                                .allows_whole_hand_touch = allows_whole_hand_touch(touch_settings.rate),
                                .is_held = touch_settings.mode.hold != 0,
                                .is_released = true,
                                .includes_released_frames = false,
                                .swipe_start_edge = touch_settings.rate.swipe_start_edge};
  const u32 options = contacts.screening.options;
  stages = stages_for_frame(frame, effective_touch_mode(options));
  if (stages & kLargeObjectStage)
    update_large_object(screened, images.signal, contacts, large_object);
  else
    large_object = {};
  stages = large_object.remaining_screening_stages(stages, options);
  const bool hides_contacts = !(stages & kContactStages);
  if (!hides_contacts)
    tulvo_signal_kernel(
        grid,
        may_contain_hand ? kContactRules<kMinBlobDensityForPossibleHand> : kContactRules<kMinBlobDensity>,
        images, memory);
  screening.filter_contacts(screened, hides_contacts, contacts);
  for (TouchTrack& track : contacts.live_tracks()) {
    if (stages & kDropContactsStage && track.status >= ContactStatus::first_finger &&
        track.status <= ContactStatus::wide)
      track.status = ContactStatus::unused;
    if (touch_settings.position.is_on && is_present(track)) track.position = touch_settings.position.position;
  }
}

void send_frame_traces() {
  trace_touch_kind_estimate(touch_state.contacts().screening);
  trace(kContactFilterStagesTrace, touch_state.stages);
  trace(kTouchModeTrace, touch_latch);
  trace(kImageRemapTrace, shown_image);
}

void process(std::span<const u8> packet, u32 flags) {
  if (touch_settings.forwarding & kRawFrames)
    tulvo_iface_xfer(packet.data(), static_cast<u32>(packet.size()), flags);
  static CleanFrame frame;  // too large for the stack
  if (packet.size() != sizeof frame) {
    ++_tulvo_log.misshapen_frames;
    return;
  }
  const ProbedScope measured(kTouchFrameProbe);
  std::memcpy(static_cast<void*>(&frame), packet.data(), sizeof frame);
  std::ranges::copy(frame.position, last_images.measured);
  if (frame.flags & CleanFrame::kNoisy && denoise_frame) denoise_frame(touch_state.geometry, frame.position);
  std::ranges::copy(frame.position, last_images.cleaned);
  find_touches(frame);
  send_frame_traces();
  update_large_object_latch(frame);
  if (!(touch_settings.forwarding & kContacts)) {
    report_image();
    return;
  }
  constexpr u8 kEveryFrame = 1 << 4;
  const bool is_unwanted =
      touch_mode_of(touch_settings.mode) == TouchMode::gestures && !(touch_settings.changes & kEveryFrame);
  if (is_unwanted && !has_unsent_report()) return;
  if (!report_contacts(frame, flags) || !(frame.flags & CleanFrame::kRequiresAnswer)) return;
  ++_tulvo_log.answers;
  if (!ControllerRequest().set(0xA3, {1})) ++_tulvo_log.failed_answers;
}
}  // namespace

void tulvo_frame_process(std::span<const u8> packet, u32 flags) {
  switch (packet[0]) {
    case CleanFrame::kFirstFrameType:
    case CleanFrame::kLastFrameType: process(packet, flags); return;
    case kImageReport:
    case kFrameReport: handle_controller_report(packet, flags); return;
    default: tulvo_iface_xfer(packet.data(), static_cast<u32>(packet.size()), flags);
  }
}

void CleanTouchState::tulvo_geometry_init() {
  grid = grid_from_geometry(geometry);
  tulvo_state_reset(memory);
  for (PalmRecord& palm : contacts().screening.palms) palm.min_border_difference = 0x7FFFFFFF;
  TouchKindEstimator::tulvo_class_estimate_reset(contacts().screening.estimate);
  screening.reset();
  large_object = {};
}
