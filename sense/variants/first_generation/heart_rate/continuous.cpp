// Connects the Variance Arbiter, the continuous heart-rate algorithm, to the optical software in sense/optical.
#include "sense/variants/first_generation/heart_rate/continuous.h"

#include <new>
#include <utility>

#include "sense/accelerometer/motion.h"
#include "sense/heart_rate/algorithms/frames.h"
#include "sense/heart_rate/algorithms/settings.h"
#include "sense/heart_rate/device/mode.h"
#include "sense/heart_rate/device/statistics.h"
#include "sense/heart_rate/memory/alg_arena.h"
#include "sense/variants/first_generation/heart_rate/variance_arbiter.h"

ArbiterResult arbiter_result;
u64 arbiter_last_time;

namespace {
constexpr u32 kHeartRateMeasurementBit = 23;
constexpr ChannelSampleCodes kArbiterChannelCodes[] = {{92}, {94}};
constexpr u8 kNoFrameYet = 255;

AlgorithmRun run(kOutcomeContinuousMeasurement, true);
// Set when the host has requested a restart of the arbiter's VarianceTracker. The next frame performs it, because only
// the thread that processes frames may access the arbiter.
bool tracker_reset_is_due;

// The state of a measurement, from its start to its stop
struct Measurement {
  VarianceArbiter* arbiter = nullptr;  // in the algorithms' arena, which each start and stop clears
  bool was_skipped = true;             // whether the last frame was skipped
  // Whether the neural network could evaluate the light in the last frame; kNoFrameYet: there was no frame yet.
  u8 used_network = kNoFrameYet;
} measurement;

u32 variance_arbiter_configure(optical_alg_requirement* needs, u8) {
  agc_client_enable(kAgcContinuousHeartRateClient, 1);
  *needs = {.accelerometer_period = 10'000, .requests = 0x0002'0001'0000'0002};
  return 0;
}

u32 variance_arbiter_start() {
  if (!run.start()) return 2;
  accel_discard_samples();
  measurement = {};
  arbiter_result = {};
  alg_arena_reset();
  void* const memory = alg_arena_calloc(1, nn_network_size());
  void* const place = memory ? alg_arena_alloc(sizeof(VarianceArbiter)) : nullptr;
  if (!place) return 1;
  measurement.arbiter = new (place) VarianceArbiter(nn_instance_create(memory));
  return 0;
}

u32 variance_arbiter_stop() {
  if (!run.stop()) return 1;
  if (measurement.arbiter) nn_instance_destroy();
  measurement = {};
  alg_arena_reset();
  agc_client_enable(kAgcContinuousHeartRateClient, 0);
  return 0;
}

ArbiterFrame make_arbiter_frame(const AlgorithmInput& input, bool skips_network) {
  ArbiterFrame frame{.number = static_cast<u16>(input.head.number),
                     .time = input.head.time,
                     .has_wear_sample = (input.status() & kFrameHasMotionVariance) != 0,
                     .skips_network = skips_network};
  for (u32 i = 0; i < ArbiterFrame::kChannelCount; ++i) {
    if (const OpticalSample* const sample = optical_slot_find(input, kArbiterChannelCodes[i].first))
      frame.channels[i] = {static_cast<float>(sample->value), static_cast<float>(sample->second_value),
                           (sample->flags & kSampleClipped) != 0};
  }
  const auto axes = [&](std::size_t at, u32 fraction_bits) -> ArbiterFrame::Axes {
    if (input.motion.empty()) return {};
    const MotionSample& motion = input.motion[std::min(at, input.motion.size() - 1)];
    const float unit = 1 / static_cast<float>(1u << fraction_bits);
    return {static_cast<float>(motion.x) * unit, static_cast<float>(motion.y) * unit,
            static_cast<float>(motion.z) * unit};
  };
  frame.activity = axes(0, 24);
  for (u32 i = 0; i < ArbiterFrame::kMotionSampleCount; ++i) frame.motion[i] = axes(i + 1, 16);
  return frame;
}

void process_samples(VarianceArbiter* arbiter, const AlgorithmInput& input, bool skips_network) {
  if (std::exchange(tracker_reset_is_due, false)) arbiter->variance_tracker_reset();
  heart_rate_statistics.missing_samples += arbiter->add(make_arbiter_frame(input, skips_network));
  arbiter_last_time = arbiter->last_frame_time();
  FrameContext& context = input.context;
  const auto set = [&](FrameOutcome bit, bool on) {
    context.outcome = static_cast<u16>(on ? context.outcome | bit : context.outcome & ~bit);
  };
  set(kOutcomeResetsMagnitudeVariance, arbiter->has_updated_watch_worn_score());
  set(kOutcomeUpdatesMotionVariances, arbiter->half_second_ends_with_next_frame());
  if (arbiter->has_full_second_ended() && heart_rate_diagnostics[kArbiterEstimates]) {
    const struct {
      float heart_rate;
      s32 confidence;
      float motion;
    } record{static_cast<float>(arbiter->estimate().heart_rate), arbiter->estimate().confidence,
             arbiter->motion()};
    telurix_bulk_send(kHeartRateEstimateRecord, input.head.time, record);
  }
  if (!arbiter->result()) return;
  arbiter_result = *arbiter->result();
  telurix_result_report_send(arbiter_result);
}

u32 variance_arbiter_process(const AlgorithmInput& input) {
  arbiter_result.kind = ArbiterResult::kNone;
  auto& [arbiter, was_skipped, used_network] = measurement;
  // The network needs light that some of the front end's scan patterns do not measure.
  const bool has_light = optical_slot_find(input, kArbiterChannelCodes[0].first),
             skips_network = input.context.outcome & kOutcomeSkipped || !has_light;
  const u8 uses_network = !skips_network;
  const bool resumes = uses_network && used_network == 0;
  used_network = uses_network;

  const bool was_started = run.state() == AlgorithmRun::kStarted;
  if (const auto refused = run.check_frame(input, heart_rate_diagnostics[kSkippedFrameRecords]))
    return *refused;
  if (!arbiter) return kNotProcessed;
  if (was_started) arbiter->begin(input.head.time);

  const bool is_skipped = uses_network && input.context.gain_flags >> kHeartRateMeasurementBit & 1;
  if (heart_rate_diagnostics[kChannelRecords]) send_channel_record(input, kArbiterChannelCodes, is_skipped);
  if (!is_skipped) {
    if (was_skipped) arbiter->variance_arbiter_reset_state();
    if (input.status() & (kFrameIsForAlgorithm | kFrameHasMotionVariance))
      process_samples(arbiter, input, skips_network);
  }
  was_skipped = is_skipped;
  if (resumes) agc_client_enable(kAgcContinuousHeartRateClient, 1);
  return kProcessed;
}
}  // namespace

void reset_arbiter_variance_tracker() {
  tracker_reset_is_due = true;
  arbiter_last_time = 0;
}

constinit optical_alg_desc variance_arbiter{.alg_id = kVarianceArbiter,
                                            .process = variance_arbiter_process,
                                            .configure = variance_arbiter_configure,
                                            .start = variance_arbiter_start,
                                            .stop = variance_arbiter_stop};
