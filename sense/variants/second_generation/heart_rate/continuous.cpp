// Connects Drossel, the continuous heart-rate algorithm, to the optical software in sense/optical.
#include "sense/variants/second_generation/heart_rate/continuous.h"

#include <new>
#include <utility>

#include "sense/accelerometer/accelerometer.h"
#include "sense/accelerometer/motion.h"
#include "sense/heart_rate/algorithms/frames.h"
#include "sense/heart_rate/algorithms/settings.h"
#include "sense/heart_rate/device/mode.h"
#include "sense/heart_rate/device/statistics.h"
#include "sense/heart_rate/memory/alg_arena.h"
#include "sense/variants/second_generation/heart_rate/faults.h"

ArbiterResult arbiter_result;
DrosselFilterTables drossel_tables;
u16 drossel_filter_table_use_counts[DrosselBeats::kFilterTableCount];

namespace {
// Measurement 2 with the first and with the second half of the photodiodes. The code of a sample is 2 * measurement,
// plus 1 for the second half.
constexpr ChannelSampleCodes kDrosselChannelCodes[] = {{4}, {5}};

AlgorithmRun run(kOutcomeContinuousMeasurement, true);
bool restart_is_due;  // requested by the host; only the thread that processes frames may access the algorithm
DrosselHeartRate::Timestamps timestamps;  // a copy that the host can read even while the algorithm is idle

// The state of a measurement, from its start to its stop
struct Measurement {
  DrosselHeartRate* algorithm = nullptr;  // in the algorithms' arena (alg_arena.h); null while stopped
  bool was_faulty = true;                 // whether the last frame was faulty
  u16 rate = 0;                           // light samples per second, as stated in the last good frame
} measurement;

u32 drossel_hr_configure(optical_alg_requirement* needs, u8) {
  *needs = {.accelerometer_period = 10'000, .requests = u64{2} << 32 | 1};
  return 0;
}

u32 drossel_hr_start() {
  if (!run.start()) return 2;
  accel_discard_samples();
  accel_svc_client_enable(kAccelStatisticsClientId, 1);
  alg_arena_reset();
  void* const place = alg_arena_alloc(sizeof(DrosselHeartRate));
  measurement = {.algorithm = place ? new (place) DrosselHeartRate(drossel_tables, timestamps) : nullptr};
  arbiter_result = {};
  agc_client_enable(kAgcContinuousHeartRateClient, 1);
  return place ? 0 : 1;
}

u32 variance_arbiter_stop() {
  if (!run.stop()) return 1;
  accel_svc_client_enable(kAccelStatisticsClientId, 0);
  measurement = {};
  alg_arena_reset();
  agc_client_enable(kAgcContinuousHeartRateClient, 0);
  return 0;
}

DrosselFrame make_drossel_frame(const AlgorithmInput& input) {
  constexpr float kUnit = 1.f / (1 << 24);
  DrosselFrame frame{.number = static_cast<u16>(input.head.number),
                     .time = input.head.time,
                     .has_motion_variance = (input.status() & kFrameHasMotionVariance) != 0};
  for (const auto& [code, none] : kDrosselChannelCodes) {
    const OpticalSample* const sample = optical_slot_find(input, code);
    frame.is_bad |= !sample || sample->flags;
    if (!sample) continue;
    frame.is_saturated |= (sample->flags & kSampleClipped) != 0;
    frame.lit += static_cast<float>(lit_value(*sample));
    frame.dark += static_cast<float>(dark_value(*sample));
  }
  if (input.motion.empty()) {
    frame.is_bad = true;
    return frame;
  }
  const MotionSample& motion = input.motion[0];
  frame.is_bad |= motion.status != kMotionValid;
  const s32 words[] = {motion.x, motion.y, motion.z};
  for (u32 i = 0; i < std::size(words); ++i) frame.motion[i] = static_cast<float>(words[i]) * kUnit;
  return frame;
}

void send_evaluation(const DrosselHeartRate* algorithm, u64 time) {
  const DrosselBeatDetector& detector = algorithm->detector();
  const BeatQuality& quality = detector.quality();
  const struct {
    float heart_rate, confidence;
    u32 flags;
    float motion, light_variance, dark_variance, regularity, spread, score, irregularity, median, blend;
  } record{static_cast<float>(detector.estimate().heart_rate),
           static_cast<float>(detector.estimate().confidence),
           algorithm->half_second_flags(),
           detector.tracker().motion(),
           algorithm->quality().light_variance(),
           algorithm->quality().ambient_variance(),
           quality.regularity,
           quality.spread,
           quality.score,
           detector.irregularity(),
           detector.median_rate(),
           detector.irregularity_score()};
  static_assert(sizeof record == 48);
  telurix_bulk_send(kHeartRateDetectorRecord, time, record);
}

void process_sample(DrosselHeartRate* algorithm, const AlgorithmInput& input) {
  if (std::exchange(restart_is_due, false)) algorithm->restart(drossel_tables);
  if (input.status() & kFrameRestarted) agc_client_enable(kAgcContinuousHeartRateClient, 1);
  heart_rate_statistics.missing_samples += algorithm->add(make_drossel_frame(input));
  timestamps = algorithm->timestamps();
  if (const auto* const bins = algorithm->new_bins();
      bins && heart_rate_diagnostics[kInvalidSampleCountRecords])
    send_invalid_sample_counts(input.head.time, {bins->invalid_sample_count(0)}, bins->missing_sample_count(),
                               bins->flags());

  const u32 flags = algorithm->flags(), half_second = algorithm->half_second_flags();
  FrameContext& context = input.context;
  const auto set = [&](FrameOutcome bit, bool on) {
    context.outcome = static_cast<u16>(on ? context.outcome | bit : context.outcome & ~bit);
  };
  set(kOutcomeUpdatesMotionVariances, flags & VarianceTracker::kHalfSecondEndsWithNextFrame);
  if (input.status() & kFrameHasMotionVariance)
    set(kOutcomeResetsMagnitudeVariance, algorithm->has_updated_watch_worn_score());
  if (half_second && heart_rate_diagnostics[kArbiterEstimates]) send_evaluation(algorithm, input.head.time);
  if (half_second & VarianceTracker::kLongWindowClosed)
    ++drossel_filter_table_use_counts[DrosselBeatDetector::filter_table_from_flags(half_second)];
  if (!algorithm->result()) return;
  arbiter_result = *algorithm->result();
  telurix_result_report_send(arbiter_result);
}

u32 drossel_hr_run(const AlgorithmInput& input) {
  arbiter_result.kind = ArbiterResult::kNone;
  const bool was_started = run.state() == AlgorithmRun::kStarted;
  if (const auto refused = run.check_frame(input, heart_rate_diagnostics[kSkippedFrameRecords]))
    return *refused;
  auto& [algorithm, was_faulty, rate] = measurement;
  if (!algorithm) return kNotProcessed;
  if (was_started) algorithm->begin(input.head.time);

  const bool is_faulty = !optical_mode_fault_free(input.context.gain_flags, kAgcContinuousHeartRateClient);
  if (heart_rate_diagnostics[kChannelRecords]) send_channel_record(input, kDrosselChannelCodes, is_faulty);
  if (!is_faulty) {
    if (was_faulty) algorithm->drossel_state_reset();
    const u16 new_rate = optical_slot_value(input, kDrosselChannelCodes[0].first);
    heart_rate_statistics.rate_changes += new_rate != std::exchange(rate, new_rate);
    if (input.status() & (kFrameIsForAlgorithm | kFrameHasMotionVariance)) process_sample(algorithm, input);
  }
  was_faulty = is_faulty;
  return kProcessed;
}
}  // namespace

DrosselHeartRate::Timestamps drossel_timestamps() { return timestamps; }
void drossel_restart() { restart_is_due = true; }
void drossel_hr_reset() {
  drossel_tables = {};
  timestamps = {};
  drossel_restart();
}

constinit optical_alg_desc variance_arbiter{.alg_id = kVarianceArbiter,
                                            .process = drossel_hr_run,
                                            .configure = drossel_hr_configure,
                                            .start = drossel_hr_start,
                                            .stop = variance_arbiter_stop};
