#include "hub/motion/elevation/track.h"

#include <algorithm>

#include "hub/motion/core/log.h"

constexpr u64 kMaxSampleAge = 500'000;

std::optional<StepCountHistory::StepTotal> StepCountHistory::stepsAt(u64 time) const {
  if (!records_.count() || time > records_.newest().time + kMaxSampleAge) return {};
  const StepRecord& oldest = records_.at(0);
  if (oldest.time >= time && (!oldest.period_start || oldest.period_start > time))
    return StepTotal{oldest.totalSteps - oldest.new_steps, oldest.period_start};
  const StepRecord* record = &records_.newest();
  if (record->time <= time) return StepTotal{record->totalSteps, record->period_start};

  for (u32 i = 0; i < records_.count(); ++i)
    if (records_.at(i).period_end > time) {
      record = &records_.at(i);
      break;
    }
  const u64 start = record->period_start, end = record->period_end, steps = record->new_steps;
  StepTotal total{record->totalSteps, start};
  if (!start || end <= start || steps <= 1) return total;
  const u64 duration = (end - start) * steps / (steps - 1);
  if (time < start)
    total.steps -= static_cast<u32>(steps);
  else if (time < end)
    total.steps -= static_cast<u32>((end - time) * steps / duration);
  return total;
}

void ElevationHistory::add(const StepRecord& record, AltitudeSample height) {
  if (heights_.count()) {
    if (height.time <= heights_.newest().time) {
      QVR_LOG("fElevationBuffer timestamp did not move forward, timestamp, %llu", height.time);
      clear();
    } else if (record.time <= steps_.time()) {
      QVR_LOG("fStepHistory timestamp did not move forward, timestamp, %llu", record.time);
      clear();
    }
  }
  steps_.add(record);
  heights_.push(height);
  if (heights_.is_full()) update_smoothed_altitude();
}

// Adds a smoothed altitude: the mean of the last four altitudes without the highest and the lowest.
void ElevationHistory::update_smoothed_altitude() {
  const auto [e0, t0] = heights_.at(0);
  const auto [e1, t1] = heights_.at(1);
  const auto [e2, t2] = heights_.at(2);
  const float e3 = heights_.at(3).metres;
  const float middle = (e0 + e1 + e2 + e3 - max_altitude() - min_altitude()) / 2;
  const AltitudeSample start =
      smooth_.count() ? smooth_.newest() : AltitudeSample{(e0 + e1) / 2, (t0 + t1) / 2};
  const auto since_start = [&](u64 time) { return static_cast<float>(time - start.time); };
  smooth_.push({start.metres + (middle - start.metres) * since_start(t1) / since_start((t1 + t2) / 2), t1});
}

float ElevationHistory::max_altitude() const {
  float result = heights_.at(0).metres;
  for (u32 i = 1; i < heights_.count(); ++i) result = std::max(result, heights_.at(i).metres);
  return result;
}
float ElevationHistory::min_altitude() const {
  float result = heights_.at(0).metres;
  for (u32 i = 1; i < heights_.count(); ++i) result = std::min(result, heights_.at(i).metres);
  return result;
}

std::optional<float> ElevationHistory::elevationAt(u64 time) const {
  if (!smooth_.count() || time > smooth_.newest().time + kMaxSampleAge) return {};
  if (time >= smooth_.newest().time) return smooth_.newest().metres;
  u32 next = 0;
  while (smooth_.at(next).time <= time) ++next;
  if (!next) return smooth_.at(0).metres;
  const auto [before, from] = smooth_.at(next - 1);
  const auto [after, to] = smooth_.at(next);
  return before + (after - before) * static_cast<float>(time - from) / static_cast<float>(to - from);
}
