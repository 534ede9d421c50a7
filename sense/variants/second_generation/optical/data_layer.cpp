#include "sense/variants/second_generation/optical/data_layer.h"

#include <algorithm>
#include <utility>

#include "kernel/crash.h"
#include "sense/optical/algorithm_probe.h"
#include "sense/optical/arbiter.h"
#include "sense/optical/host/frame_container.h"
#include "sense/optical/settings.h"
#include "sense/skin_contact/episodes/pimbo.h"
#include "sense/variants/second_generation/bexite/sample_word.h"
#include "sense/variants/second_generation/optical/request_keys.h"

namespace {
struct ModeFlags {
  u16 begins, ends;  // FrameStatus
};
constexpr ModeFlags kModeFlags[] = {{kFrameStartsHeartRateMode, kFrameEndsHeartRateMode},
                                    {kFrameStartsFerraneMode, kFrameEndsFerraneMode}};

void optical_hal_report_send(u32 wake, const SecondGenerationFrame* frame) {
  optical_send_frame_container(wake, common_sections(*frame));
}

constexpr bool is_skin_contact_sample(const OpticalSample& sample) {
  return sample.type >= 9 && sample.type <= 14;
}

u32 requested_frequency(u8 group, const optical_alg_desc& algorithm, u64 key) {
  u32 owners = kHeartRateFrequencyBits;
  if (algorithm.alg_id == kPimbo) owners |= kPimboFrequencyBits;
  if (group == kFerraneGroup) owners = kSkinContactFrequencyBits;
  return max_requested_frame_rate(key, owners);
}

bool may_run_without_frames(const optical_alg_desc& algorithm) {
  return algorithm.list == kAuxiliaryAlgorithmList || algorithm.alg_id == kHeartRateIdleAlgorithm ||
         algorithm.alg_id == kFerraneIdleAlgorithm;
}

// Returns whether the algorithm gets this frame. The count of skipped frames restarts when the rate changes.
//
// Algorithms also get frames that the chip measures too early. The detection of skin contact gets two or three of them
// while gain control tunes the heart rate's light: this changes the chip's settings several times, and after each
// change the chip first measures both the heart rate and the skin contact, even if only one of them is due.
bool is_due(optical_alg_desc& algorithm, u32 rate, u32 frequency) {
  const bool continues = algorithm.frames_to_skip && algorithm.last_rate == rate;
  algorithm.frames_to_skip = continues ? algorithm.frames_to_skip - 1 : std::max(rate / frequency, 1u) - 1;
  algorithm.last_rate = rate;
  return algorithm.frames_to_skip == 0;
}

void reset_frame_counts(optical_alg_desc& algorithm) {
  algorithm.frame_seq = 0;
  algorithm.pending_flags = algorithm.frames_to_skip = algorithm.last_rate = 0;
}

void set_status(SecondGenerationFrame& frame, u16 status) {
  for (u32 i = 0; i < frame.sample_codes.count; ++i) frame.sample[i].status = status;
}
void set_rate(SecondGenerationFrame& frame, u32 resource, u32 rate) {
  for (u32 i = 0; i < frame.sample_codes.count; ++i)
    if (is_skin_contact_sample(frame.sample[i]) == (resource == kSkinResource))
      frame.sample[i].rate = static_cast<u16>(rate);
}

u8 context_number;  // number of new frames since the last restart_frame_numbers_of_algorithms(); wraps around

using Process = decltype(optical_alg_desc::process);

void run(Process process, SecondGenerationFrame& frame) {
  const AlgorithmInput input{.head = frame.sample_section,
                             .samples = std::span(frame.sample).first(frame.sample_codes.count),
                             .codes = std::span(frame.sample_codes.codes).first(frame.sample_codes.count),
                             .motion = frame.motion,
                             .requests = frame.sample_codes.requests,
                             .context = frame.context};
  process(input);
}

// Reports the frame to the host as if only this algorithm were running.
void report(const optical_alg_desc& algorithm, SecondGenerationFrame& frame) {
  const u32 running = std::exchange(frame.context.running, 1u << algorithm.alg_id);
  optical_hal_report_send(optical_settings.wakes_for_frames, &frame);
  frame.context.running = running;
}

// Runs the algorithm with its own rate. The frame also gets the flags of the frames that the algorithm skipped, except
// `kFrameUnstable`, which only describes the frame itself.
void run_algorithm_at_frequency(u32 frequency, u32 rate, optical_alg_desc& algorithm,
                                SecondGenerationFrame& frame) {
  const bool is_primary = algorithm.list == kPrimaryAlgorithmList;
  const Process process = is_primary ? algorithm.process : algorithm.process_companion;
  const bool is_reported = is_primary && optical_settings.enables[kAlgorithmFrames] &&
                           has_algorithm(optical_settings.algorithm_reports, algorithm.alg_id);
  const u32 pending = std::exchange(algorithm.pending_flags, 0) & ~u32{kFrameUnstable};
  const u16 status = frame.sample[0].status, own = static_cast<u16>(pending | (status & kFrameUnstable));
  const auto number = algorithm.frame_seq++;
  frame.sample_section.number = number;
  frame.motion_section.number = number;
  frame.context_section.number = number;
  if (!process && !is_reported) return;  // neither the algorithm nor the host uses this frame
  const bool is_slower = frequency && frequency != rate;
  if (own != status) set_status(frame, own);
  if (is_slower) set_rate(frame, algorithm.resource, frequency);
  for (MotionSample& motion : frame.motion) motion.rate = static_cast<u16>(frequency);
  {
    // The measured time includes sending the frame, so the host receives the frame before the time.
    const ProbedScope probe(algorithm_probe(algorithm.alg_id));
    if (process) run(process, frame);
    if (is_reported) report(algorithm, frame);
  }
  if (is_slower) set_rate(frame, algorithm.resource, rate);
  if (own != status) set_status(frame, status);
}

void run_if_due(u8 group, optical_alg_desc& algorithm, const ResourceSampleRates& rates,
                SecondGenerationFrame& frame) {
  const u16 status = frame.sample[0].status;
  const bool is_replayed = status & kFrameIsReplayed;
  // The algorithm may have been stopped after this frame was measured.
  if (algorithm.state != kAlgorithmRunning) return;
  if (status & kModeFlags[group].begins) reset_frame_counts(algorithm);
  algorithm.pending_flags |= status;
  const u32 rate = algorithm.resource ? rates.skin : rates.heart_rate;
  const bool is_last = status & kModeFlags[group].ends;
  const u32 frequency = rate ? requested_frequency(group, algorithm, frame.sample_codes.requests) : 0;
  if (rate && !frequency && !is_replayed && !may_run_without_frames(algorithm))
    KSQ_abort("[optical_dal]: Target sampling frequency is 0 for request key %llu and client %u",
              static_cast<unsigned long long>(frame.sample_codes.requests), algorithm.alg_id);
  if (is_last || (frequency && is_due(algorithm, rate, frequency)))
    run_algorithm_at_frequency(frequency, rate, algorithm, frame);
}
}  // namespace

u16 optical_dal_slot_rate(u32 resource, const SecondGenerationFrame& frame) {
  for (u32 i = 0; i < frame.sample_codes.count; ++i)
    if (is_skin_contact_sample(frame.sample[i]) == (resource == kSkinResource)) return frame.sample[i].rate;
  return 0;
}

void optical_dal_run_list(u8 group, u8 list, const ResourceSampleRates& rates, SecondGenerationFrame& frame) {
  // A replayed frame is processed by all algorithms that run now, not by those that `context.running` lists.
  const bool is_replayed = frame.sample[0].status & kFrameIsReplayed;
  for (optical_alg_desc* algorithm : optical_algorithms(group, list))
    if (is_replayed || frame.context.running >> algorithm->alg_id & 1)
      run_if_due(group, *algorithm, rates, frame);
}

void restart_frame_numbers_of_algorithms() { context_number = 0; }

void hw_arbiter_clear_all() {
  for (const u8 group : {kHeartRateGroup, kFerraneGroup})
    for (u8 list = 0; list < kOpticalAlgorithmListCount; ++list)
      for (optical_alg_desc* algorithm : optical_algorithms(group, list)) reset_frame_counts(*algorithm);
}

void optical_dal_process(SecondGenerationFrame* frame) {
  // kHasUnusedMeasurements: the frame contains more measurements than the algorithms use.
  enum FrameFlags : u8 { kHasUnusedMeasurements = 1, kWholeFrame = 2 };
  const u32 own_number = frame->sample_section.number;
  if (!(frame->sample[0].status & kFrameIsReplayed)) frame->context_section.number = context_number++;
  constexpr u64 kForGainControl = u64{3} << 41;
  const bool has_more = pimbo_settings.reports_measurements && frame->sample_codes.requests & kForGainControl;
  frame->context.flags |= static_cast<u8>(kWholeFrame | (has_more ? kHasUnusedMeasurements : 0));
  if (has_more || optical_is_frame_reported(frame->context.running, frame->context.enabled))
    optical_hal_report_send(optical_settings.wakes_for_frames, frame);
  frame->context.flags &= static_cast<u8>(~(kWholeFrame | kHasUnusedMeasurements));
  const ResourceSampleRates rates{optical_dal_slot_rate(kHeartRateResource, *frame),
                                  optical_dal_slot_rate(kSkinResource, *frame)};
  for (const u8 group : {kFerraneGroup, kHeartRateGroup})
    for (u8 list = 0; list < kOpticalAlgorithmListCount; ++list)
      optical_dal_run_list(group, list, rates, *frame);
  frame->sample_section.number = frame->motion_section.number = own_number;
}
