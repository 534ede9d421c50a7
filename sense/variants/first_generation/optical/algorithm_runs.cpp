#include "sense/variants/first_generation/optical/algorithm_runs.h"

#include <algorithm>
#include <utility>

#include "sense/accelerometer/motion.h"
#include "sense/optical/algorithm.h"
#include "sense/optical/algorithm_probe.h"
#include "sense/optical/arbiter.h"
#include "sense/optical/host/frame_container.h"
#include "sense/optical/motion_track.h"
#include "sense/optical/settings.h"
#include "sense/platform/interfaces/probes.h"
#include "sense/platform/timebase.h"
#include "sense/skin_contact/episodes/pimbo.h"
#include "sense/variants/first_generation/optical/measurements.h"

namespace {
u32 frames_since_start;  // position of the current frame in the front end's sequence of patterns
u32 context_number;      // number of new frames since the last restart_frame_numbers_of_algorithms()
// Whether the detection of skin contact has received the first frame of a measurement. The lights that the detection
// compares may not fit into one frame; it then also gets the next frames with the other lights, see
// has_remaining_skin_contact_samples().
bool skin_has_begun;
// For each group, the rate of the primary algorithm that processes the current frame; 0: no primary algorithm does.
u32 primary_rates[kOpticalAlgorithmGroupCount];

constexpr u32 kModeStartFlags[] = {kFrameStartsHeartRateMode, kFrameStartsFerraneMode,
                                   kFrameStartsVandrelMode};

void optical_hal_report_send(u32 wake, const OpticalFrame* frame) {
  const auto common = common_sections(*frame);
  const SectionView sections[] = {
      common[0],
      common[1],
      common[2],
      common[3],
      {frame->temperature_section, &frame->temperature, sizeof frame->temperature},
      {frame->power_section, &frame->power, sizeof frame->power}};
  optical_send_frame_container(wake, sections);
}

// Returns the number of frames per second. The first sample is measured in every frame, except in patterns of the host.
u32 frame_rate(const OpticalFrame& frame) {
  const u16 rate = frame.sample[0].rate;
  return frame.sample_codes.requests & kHostRequestFlag
             ? std::max(rate, scan_pattern_configuration(kHostScanPatternIndex).rate)
             : rate;
}

// Updates `frames_since_start`. The front end continues its sequence even if a frame does not arrive, so the time shows
// how many frames it has measured since the previous one.
void count_frame(const OpticalFrame& frame, u32 rate) {
  static u64 last_time;
  const u16 status = frame.sample[0].status;
  const u64 time = frame.sample_section.time, passed = time - std::exchange(last_time, time);
  if (status & kFrameConfigurationApplied)
    frames_since_start = 0;  // with new settings, the front end begins its sequence anew
  else if (status & kFrameIsReplayed)
    ++frames_since_start;
  else
    frames_since_start += static_cast<u32>((passed * rate + kTicksPerSecond / 2) / kTicksPerSecond);
}

// Writes the wrist's latest motion to the first record, and the samples since the algorithm's last frame to the others.
u32 fill_motion(OpticalFrame& frame, u32 rate, u32 motion_rate) {
  const u64 time = frame.sample_section.time;
  const accel_motion latest = has_latest_motion(frame.context) ? accel_latest_motion() : accel_motion{};
  auto& motion = frame.motion;
  motion[0] = {.present = 1,
               .status = latest.time ? kMotionValid : kMotionMissing,
               .rate = 100,
               .x = std::max({latest.axes[0], latest.axes[1], latest.axes[2]}),
               .y = latest.magnitude,
               .z = 0};
  const u32 count = std::clamp(motion_rate / std::max(rate, 1u), 1u, OpticalFrame::kMaxMotionSamples - 1);
  const u64 distance = kTicksPerSecond / std::max(rate, 1u) / count;
  for (u32 k = 1; k <= count; ++k) {
    motion[k] = {.present = 1, .rate = static_cast<u16>(motion_rate)};
    if (!motion_rate)
      motion[k].status = kMotionNotRequested;
    else if (motion_at(time - distance * (count - k), &motion[k]) != MotionLookupResult::available)
      motion[k].status = kMotionMissing;
  }
  return count + 1;
}

// Adds the motion samples to the host's frame: as many as the algorithm with the highest demand gets, since the host
// may replay the frame later, to any algorithm.
void add_motion(OpticalFrame& frame) {
  u32 motion_rate = 0, rate = frame_rate(frame), ratio = 1;
  for (u8 group = 0; group < kOpticalAlgorithmGroupCount; ++group)
    hw_arbiter_group_rates(group, &motion_rate, &rate, &ratio);
  if (ratio == 1 && algorithms_need_motion()) motion_rate = rate;
  frame.motion_section.count = static_cast<u8>(fill_motion(frame, rate, motion_rate));
  for (u32 i = 0; motion_rate && i < frame.sample_codes.count; ++i) frame.sample[i].status |= kFrameHasMotion;
}

// The detection of skin contact also compares lights of several colours. While the slow measurements run, one frame has
// no room for all of these lights, so the rest arrives in the next two frames.
bool has_remaining_skin_contact_samples(const OpticalFrame& frame, u32 frames_since_due) {
  constexpr u32 kFramesBehind = 2, kFirstCode = sample_code(24, 0), kLastCode = sample_code(25, 3);
  const auto codes = std::span(frame.sample_codes.codes).first(frame.sample_codes.count);
  return frames_since_due <= kFramesBehind &&
         std::ranges::any_of(codes, [](u16 code) { return code >= kFirstCode && code <= kLastCode; });
}

// Returns whether the frame is due for this algorithm. The front end's sequence begins with the patterns for slow
// algorithms, and each new setting restarts it. While gain control repeatedly changes the LEDs for a fast algorithm,
// these patterns are therefore measured too often. A slow algorithm only gets the frames nearest to its own times.
bool is_frame_due(optical_alg_desc& algorithm, u64 time, u32 rate) {
  // If a frame is late, the next one is expected later by an eighth of the delay, so that the schedule follows the
  // chip's clock.
  constexpr s64 kShare = 8;
  const s64 period = kTicksPerSecond / rate, late = static_cast<s64>(time - algorithm.next_frame);
  if (late < -period / 2) return false;
  const bool continues = late < period;
  algorithm.next_frame = time + static_cast<u64>(period - (continues ? late - late / kShare : 0));
  return true;
}

// Returns whether the frame contains samples for an algorithm of this group with this rate. Must be called only once
// for each frame, since it also updates when the algorithm's next frame is due.
bool has_samples(u8 group, optical_alg_desc& algorithm, const OpticalFrame& frame, u32 rate,
                 u32 sequence_rate) {
  const bool is_skin = group == kFerraneGroup;
  const u32 frames_since_due = frames_since_start % std::max(sequence_rate / rate, 1u);
  if (frames_since_due)
    return is_skin && skin_has_begun && has_remaining_skin_contact_samples(frame, frames_since_due);
  const bool is_replayed = frame.sample[0].status & kFrameIsReplayed;
  const bool has = is_replayed || is_frame_due(algorithm, frame.sample_section.time, rate);
  if (is_skin) skin_has_begun = has;
  return has;
}

// Sets the rate of all samples, and stores the rates at which they are measured in `measured`.
using SampleRates = u16[OpticalFrame::kMaxSamples];
void replace_sample_rates(OpticalFrame& frame, u32 rate, SampleRates& measured) {
  for (u32 i = 0; i < frame.sample_codes.count; ++i) {
    measured[i] = frame.sample[i].rate;
    frame.sample[i].rate = static_cast<u16>(rate);
  }
}
void restore_rates(OpticalFrame& frame, const SampleRates& measured) {
  for (u32 i = 0; i < frame.sample_codes.count; ++i) frame.sample[i].rate = measured[i];
}

// The algorithms only read the status of the first sample, but the host receives that of every sample.
void set_status(OpticalFrame& frame, u16 status) {
  frame.sample[0].status = status;
  for (u32 i = 1; i < frame.sample_codes.count; ++i) frame.sample[i].status = status;
}

AlgorithmInput make_algorithm_input(OpticalFrame& frame) {
  return {.head = frame.sample_section,
          .samples = std::span(frame.sample).first(frame.sample_codes.count),
          .codes = std::span(frame.sample_codes.codes).first(frame.sample_codes.count),
          .motion = std::span(frame.motion).first(frame.motion_section.count),
          .requests = frame.sample_codes.requests,
          .context = frame.context,
          .power = &frame.power};
}

void run(u8 group, optical_alg_desc& algorithm, OpticalFrame& frame, u32 sequence_rate) {
  const bool is_primary = algorithm.list == kPrimaryAlgorithmList;
  const auto process = is_primary ? algorithm.process : algorithm.process_companion;
  const bool is_reported = optical_settings.enables[kAlgorithmFrames] &&
                           has_algorithm(optical_settings.algorithm_reports, algorithm.alg_id);
  // kFrameHasMotion is determined for each algorithm separately.
  const u16 status = static_cast<u16>(frame.sample[0].status & ~kFrameHasMotion);
  if (status & kModeStartFlags[group])
    algorithm.next_frame = algorithm.frame_seq = algorithm.pending_flags = 0;
  // Primary algorithms get the motion that they have requested, others the motion that all algorithms together have
  // requested. A replayed frame uses the requests that were in force when it was measured.
  const bool is_replayed = status & kFrameIsReplayed;
  const u64 requests = is_replayed ? +frame.sample_codes.requests : algorithm.requests,
            motion_requests = is_primary ? requests : +frame.sample_codes.requests;
  // Auxiliary algorithms get every frame, whatever they have requested. So does the algorithm of the host's own
  // measurement, whose request contains no rate.
  const bool gets_all = algorithm.list == kAuxiliaryAlgorithmList || algorithm.requests & kHostRequestFlag;
  const u32 own_rate = gets_all ? 0 : hw_arbiter_rate(group, requests, true);
  const bool is_due = own_rate ? has_samples(group, algorithm, frame, own_rate, sequence_rate)
                               : gets_all || (!is_primary && primary_rates[group]);
  if (!is_due) {
    algorithm.pending_flags |= status;
    return;
  }
  if (is_primary) primary_rates[group] = own_rate;
  if (!process && !is_reported) {  // the algorithm is idle, or only requests gain control
    ++algorithm.frame_seq;
    algorithm.pending_flags = 0;
    return;
  }
  // An algorithm in kCompanionAlgorithmList may have no rate of its own. It then uses the rate of the primary algorithm
  // that it accompanies.
  u32 rate = gets_all ? sequence_rate : primary_rates[group];
  if (own_rate) rate = own_rate;
  SampleRates measured_rates;
  const bool is_slower = rate != sequence_rate;
  if (is_slower) replace_sample_rates(frame, rate, measured_rates);
  // If only other algorithms have requested motion, this one gets a single motion sample with each frame.
  u32 motion_rate = hw_arbiter_rate2(group, motion_requests, true);
  if (!motion_rate && algorithms_need_motion()) motion_rate = rate;
  const bool has_latest = is_replayed || has_latest_motion(frame.context);
  set_status(frame, static_cast<u16>(status | algorithm.pending_flags | kFrameIsForAlgorithm |
                                     (has_latest ? kFrameHasMotionVariance : 0) |
                                     (motion_rate ? kFrameHasMotion : 0)));
  const u16 number = static_cast<u16>(algorithm.frame_seq++);
  frame.sample_section.number = frame.motion_section.number = frame.context_section.number = number;
  if (!is_replayed) frame.motion_section.count = static_cast<u8>(fill_motion(frame, rate, motion_rate));
  {
    // The measured time includes sending the frame, so the host receives the frame before the time.
    const ProbedScope probe(algorithm_probe(algorithm.alg_id));
    if (process) process(make_algorithm_input(frame));
    if (is_reported) optical_hal_report_send(optical_settings.wakes_for_frames, &frame);
  }
  if (is_slower) restore_rates(frame, measured_rates);
  frame.sample[0].status = status;
  algorithm.pending_flags = 0;
}
}  // namespace

bool algorithms_need_motion() {
  bool needs_motion = false;
  for (u8 group = 0; group < kOpticalAlgorithmGroupCount; ++group)
    for_each_running_algorithm(group, kPrimaryAlgorithmList, [&](const optical_alg_desc& algorithm) {
      needs_motion = needs_motion || algorithm.requests & kHostRequestFlag ||
                     hw_arbiter_rate2(group, algorithm.requests, true);
    });
  return needs_motion;
}

void hw_arbiter_group_rates(u8 group, u32* motion_rate, u32* rate, u32* ratio) {
  for_each_running_algorithm(group, kPrimaryAlgorithmList, [&](const optical_alg_desc& algorithm) {
    const u32 own_rate = hw_arbiter_rate(group, algorithm.requests, true),
              own_motion_rate = hw_arbiter_rate2(group, algorithm.requests, true);
    if (!own_rate || own_motion_rate / own_rate < 2) return;
    *motion_rate = std::max(*motion_rate, own_motion_rate);
    *rate = std::min(*rate, own_rate);
    *ratio = *motion_rate / *rate;
  });
}

void restart_frame_numbers_of_algorithms() { context_number = 0; }

void hw_arbiter_clear_all() {
  for (u8 group = 0; group < kOpticalAlgorithmGroupCount; ++group)
    for (u8 list = 0; list < kOpticalAlgorithmListCount; ++list)
      for (optical_alg_desc* algorithm : optical_algorithms(group, list))
        algorithm->frame_seq = algorithm->pending_flags = 0;
}

void hw_arbiter_run_lists(OpticalFrame* frame) {
  const u32 sequence_rate = frame_rate(*frame);
  count_frame(*frame, sequence_rate);
  constexpr u64 kForGainControl = 0x0100'0100'0017'8000;
  // kHasUnusedMeasurements: the frame contains more measurements than the algorithms use.
  enum FrameFlags : u8 { kHasUnusedMeasurements = 1 };
  const bool has_more = pimbo_settings.reports_measurements && frame->sample_codes.requests & kForGainControl;
  if (has_more) frame->context.flags |= kHasUnusedMeasurements;
  const bool is_replayed = frame->sample[0].status & kFrameIsReplayed;
  if (!is_replayed) frame->context_section.number = context_number++;
  if (has_more || optical_is_frame_reported(frame->context.running, frame->context.enabled)) {
    if (!is_replayed) add_motion(*frame);
    optical_hal_report_send(optical_settings.wakes_for_frames, frame);
  }
  frame->context.flags &= static_cast<u8>(~kHasUnusedMeasurements);
  const u32 number = frame->sample_section.number;
  // A new frame is for the algorithms that ran when it was measured, a replayed one for those that run now.
  const u32 running = is_replayed ? ~0u : +frame->context.running;
  for (const u8 group : {kFerraneGroup, kHeartRateGroup, kVandrelGroup}) {
    primary_rates[group] = 0;
    for (u8 list = 0; list < kOpticalAlgorithmListCount; ++list)
      for_each_running_algorithm(group, list, [&](optical_alg_desc& algorithm) {
        if (has_algorithm(running, algorithm.alg_id)) run(group, algorithm, *frame, sequence_rate);
      });
  }
  frame->sample_section.number = number;
}
