#include "hub/motion/steps/accounting.h"

namespace {
// Sets the record's period, which is about as long as the new steps took. At the beginning of a walk, the period begins
// at the first new step. Later in the walk, it ends at the first new step, so it covers the steps of the previous
// record.
void set_record_period(StepRecord& record, const StepTotals& totals) {
  const u64 first = totals.first_step;
  const float length = totals.new_seconds * 1e6f;
  record.firstStepTime = first;
  if (!totals.previous_start) {
    record.period_start = first;
    record.period_end = first + static_cast<u64>(length);
    return;
  }
  record.period_end = first;
  if (!first || !totals.new_steps || !(length > 0)) return;
  const float steps = static_cast<float>(totals.new_steps);
  record.period_start = first - std::min(first, static_cast<u64>((steps - 1) / steps * length));
}
}  // namespace

StepRecord StepAccounting::accountSteps(QVRStepDetector& detector, u64 time) {
  const StepTotals totals = detector.consume_totals();
  plateau_.update(static_cast<float>(totals.new_steps), totals.new_seconds, totals.new_distance);
  add_distance_of_steps(
      totals.new_steps, totals.new_seconds,
      totals.energy_class != kFastVibration && totals.energy_class != kMixedVibrationOfRaisedArm);

  StepRecord record;
  record.totalSteps = totals.steps;
  record.strideAverage = totals.stride_average;
  record.energyClass = totals.energy_class;
  record.calibratedPace = plateau_.calibratedPace();
  record.totalSteppingSeconds = totals.seconds;
  record.new_steps = totals.new_steps;
  record.falseStepFlags = totals.false_step_flags;
  record.withdrawnSteps = totals.withdrawn;
  record.time = time;
  record.calibratedCadence = plateau_.calibratedCadence();
  record.sum50_level = detector.cadence().sum50().level;
  record.y_soft50_level = detector.cadence().ySoft50().level;
  set_record_period(record, totals);
  return record;
}

void StepAccounting::add_distance_of_steps(u32 steps, float seconds, bool is_walking) {
  constexpr float kMaxStepsPerSecond = 2.333333f;
  const float cadence =
      seconds > 0 ? std::clamp(static_cast<float>(steps) / seconds, 1.166667f, 2.166667f) : 1.166667f;
  const u32 length =
      static_cast<u32>(100 * (stride_model.strideBase +
                              (cadence - stride_model.cadenceCentre) * stride_model.strideScale * 0.2668f));
  const u8 counted = static_cast<u8>(std::min(steps, 255u));
  const u16 hundredths = static_cast<u16>(std::min(100 * seconds, 65'535.f));

  steps_.push(is_walking ? counted : 0);
  times_.push(is_walking ? hundredths : 0);
  const u32 time = times_.total(), all = steps_.total();
  const bool counts =
      is_walking && (!time || kMaxStepsPerSecond * static_cast<float>(time) >= static_cast<float>(100 * all));
  walking_steps_.push(counts ? counted : 0);
  walking_times_.push(counts ? hundredths : 0);
  if (counts) distance_ += counted * length;

  if (++epochs_ == kDistanceEpochCount) {
    pace_.distance.push(static_cast<u16>(std::min(distance_ / 10, 65'535u)));
    pace_.active.push(static_cast<u16>(std::min(walking_times_.total(), 65'535u)));
    epochs_ = distance_ = 0;
  }
  const u32 walked = walking_times_.total(), walked_steps = walking_steps_.total();
  pace_.is_active = walked && 100 * walked_steps >= static_cast<u32>(0.75f * static_cast<float>(walked));
}

void StepAccounting::clear() {
  steps_.clear();
  walking_steps_.clear();
  times_.clear();
  walking_times_.clear();
  epochs_ = distance_ = 0;
  pace_ = {};
}
