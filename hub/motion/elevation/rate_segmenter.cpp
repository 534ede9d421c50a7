#include "hub/motion/elevation/rate_segmenter.h"

#include <algorithm>
#include <cmath>

#include "common/durations.h"
#include "hub/motion/core/log.h"
#include "hub/motion/elevation/floor_counter.h"
#include "hub/motion/elevation/stair_probability.h"
#include "hub/motion/maths/order.h"

namespace {
constexpr u64 kMinSegmentTime = 1'600'000, kMinClimbTime = 3'500'000;

float seconds_between(u64 start, u64 end) { return static_cast<float>(end - start) * 1e-6f; }
}  // namespace

bool VerticalMotionSegment::is_valid_climb() const {
  const float speed = std::fabs(slope);
  return probability > 0.5f && speed > 0.2f && speed < 1.2f && end > start + kMinClimbTime;
}

void QVRVerticalRateSegmenter::onStepRecord(const StepRecord& record, u64 now) {
  steps_.add(record);
  epochs_.push({now, elevation_flags_});
}

void QVRVerticalRateSegmenter::clear_history() {
  samples_.clear();
  epochs_.clear();
  windows_.clear();
  sums_ = {};
}

void QVRVerticalRateSegmenter::interrupt() {
  if (!std::exchange(is_quick_, false)) return;
  segment(true);
  clear_history();
}

void QVRVerticalRateSegmenter::store_sample(const Sample& sample) {
  constexpr u64 kOutputInterval = 33'000;
  if (!samples_.count() || sample.time >= samples_.newest().time + kOutputInterval) samples_.push(sample);
}

void QVRVerticalRateSegmenter::start_collecting_windows(u64 time) {
  window_start_ = last_flush_ = time;
  is_quick_ = is_fresh_ = true;
}

void QVRVerticalRateSegmenter::onFilterSample(const VerticalMotionSample& entry) {
  constexpr u64 kMaxGapTime = 50'000, kEachWindow = 200'000, kEachFlush = 20 * kSecond;
  const Sample sample{entry.time, entry.altitude, entry.speed, entry.acceleration};
  const u64 before = std::exchange(last_sample_, entry.time);
  if (!before) {
    QVR_LOG("ADR,first sample after mode switch");
    store_sample(sample);
    start_collecting_windows(entry.time);
    return;
  }
  const bool is_quick = entry.time <= before + kMaxGapTime;
  if (!is_quick) {
    if (is_quick_) {
      QVR_LOG("ADR,switching from full to low ODR,timestamp,%llu,back,%llu,diff,%f", entry.time, before,
              seconds_between(before, entry.time));
      interrupt();
    }
    store_sample(sample);
    return;
  }
  if (!is_quick_) {
    QVR_LOG("ADR,switching from low to full ODR,timestamp,%llu,back,%llu,diff,%f", entry.time, before,
            seconds_between(before, entry.time));
    clear_history();
    start_collecting_windows(entry.time);
  }
  store_sample(sample);
  add_to_window(entry);
  if (entry.time - window_start_ > kEachWindow) close_window(entry.time);
  if (entry.time - last_flush_ < kEachFlush) return;
  segment(false);
  last_flush_ = entry.time;
}

void QVRVerticalRateSegmenter::add_to_window(const VerticalMotionSample& sample) {
  sums_.altitude += sample.altitude;
  sums_.speed += sample.speed;
  sums_.time += sample.time;
  ++sums_.count;
}

void QVRVerticalRateSegmenter::close_window(u64 time) {
  if (samples_.is_full()) evaluate_last_climb();
  const float count = static_cast<float>(sums_.count);
  windows_.push(
      {.time = sums_.time / sums_.count, .altitude = sums_.altitude / count, .speed = sums_.speed / count});
  sums_ = {};
  window_start_ = time;
}

// Computes the probability that the wearer was on stairs from ten to five seconds ago. Stores the probability in the
// window that lies in the middle of that period.
void QVRVerticalRateSegmenter::evaluate_last_climb() {
  if (!windows_.count()) return;
  const u64 newest = samples_.newest().time;
  const u64 middle = epochs_.count() ? newest - 7'500'000 : 0;
  const auto distance = [&](u32 i) { return time_difference(windows_.at(i).time, middle); };
  u32 nearest = 0;
  while (nearest + 1 < windows_.count() && distance(nearest + 1) <= distance(nearest)) ++nearest;
  windows_.at(nearest).probability = climb_probability(newest - 10 * kSecond, newest - 5 * kSecond);
}

float QVRVerticalRateSegmenter::climb_probability(u64 from, u64 to) const {
  constexpr u16 kHarmless = kClimbTooLow | kTooFewSteps | kClimbTooSlow;
  constexpr u32 kEdge = 8;
  for (u32 i = 0; i < epochs_.count(); ++i) {
    const auto [time, flags] = epochs_.at(i);
    if (time > from && time <= to && flags & ~kHarmless) return 0;
  }
  const auto steps_before = steps_.stepsAt(from), steps_after = steps_.stepsAt(to);
  const u32 n0 = steps_before ? steps_before->steps : 0, n1 = steps_after ? steps_after->steps : 0;
  if (n1 <= n0) return 0;

  u32 first = 0;
  while (first < samples_.count() && samples_.at(first).time <= from) ++first;
  u32 end = first;
  float speed = 0, speed2 = 0, acceleration = 0, acceleration2 = 0;
  for (; end < samples_.count() && samples_.at(end).time < to; ++end) {
    const Sample& sample = samples_.at(end);
    speed += sample.speed;
    speed2 += sample.speed * sample.speed;
    acceleration += sample.acceleration;
    acceleration2 += sample.acceleration * sample.acceleration;
  }
  if (end <= first + kEdge) return 0;
  const float n = static_cast<float>(end - first);
  const auto deviation = [n](float sum, float squares) {
    return std::sqrt(std::fmax(squares / n - sum / n * (sum / n), 0.0f));
  };
  const auto mean_altitude = [this](u32 start, u32 stop) {
    float sum = 0;
    for (u32 i = start; i < stop; ++i) sum += samples_.at(i).altitude;
    return sum / static_cast<float>(stop - start);
  };
  const ClimbFeatures climb{
      .steps = n1 - n0,
      .rise = mean_altitude(end - 1 - kEdge, end - 1) - mean_altitude(first, first + kEdge),
      .acceleration = deviation(acceleration, acceleration2),
      .speed = deviation(speed, speed2)};
  return climb.rise != 0 && climb.acceleration > 0 && climb.speed > 0 ? stair_probability(climb) : 0;
}

// Splits the last minute into segments. Boundaries near both ends of this minute are uncertain and are left to a later
// call, unless `is_last` is set.
void QVRVerticalRateSegmenter::segment(bool is_last) {
  constexpr u32 kNearlyAll = 295, kFirstSure = 100, kSureEnd = 200, kMaxKept = 12;
  const u32 n = windows_.count();
  if (!n || (n <= kNearlyAll && !is_last)) {
    is_fresh_ = true;
    return;
  }
  for (u32 i = 0; i < n; ++i) speeds_[i] = windows_.at(i).speed;
  u32 low = kFirstSure, high = kSureEnd;
  if (is_last) {
    high = n;
    for (low = 0; low < n && windows_.at(low).time <= segment_start_.time;) ++low;
  }
  if (is_fresh_) {
    low = 0;
    segment_start_ = windows_.at(0);
  }
  u32 kept[kMaxKept + 1], count = 0;
  for (const u16 boundary : segmentation_.find(std::span(speeds_).first(n)))
    if (boundary >= low && boundary < high && count < kMaxKept) kept[count++] = boundary;
  std::reverse(kept, kept + count);
  if (is_last && (!count || windows_.newest().time > windows_.at(kept[count - 1]).time + kMinSegmentTime))
    kept[count++] = n - 1;
  if (!count) kept[count++] = kSureEnd - 1;
  is_fresh_ = false;
  for (u32 i = 0; i < count; ++i) close_segment(windows_.at(kept[i]));
}

void QVRVerticalRateSegmenter::close_segment(const Window& end) {
  if (end.time < segment_start_.time + kMinSegmentTime) return;
  const Window start = std::exchange(segment_start_, end);
  VerticalMotionSegment segment{
      .start = start.time, .end = end.time, .altitudeChange = end.altitude - start.altitude};
  compute_statistics(segment);
}

u32 QVRVerticalRateSegmenter::index_of(u64 time) const {
  for (u32 i = 0; i < windows_.count(); ++i)
    if (windows_.at(i).time == time) return i;
  return 0;
}

void QVRVerticalRateSegmenter::compute_statistics(VerticalMotionSegment& segment) {
  constexpr u32 kTenSeconds = 50;
  constexpr float kMove = 1, kBigMove = 2;  // in metres
  const u32 start = index_of(segment.start), end = index_of(segment.end);
  const auto altitude = [this](u32 i) { return windows_.at(i).altitude; };
  const float at_first =
      std::fabs(altitude(std::min(start + kTenSeconds, windows_.count() - 1)) - altitude(start));
  const float at_last = std::fabs(altitude(end) - altitude(std::max(end, kTenSeconds) - kTenSeconds));
  if (std::max(at_first, at_last) < kMove) return;
  segment.bigMove = std::max(at_first, at_last) >= kBigMove;

  float sum = 0, count = 0;
  for (u32 i = start; i <= end; ++i)
    if (const float probability = windows_.at(i).probability; probability >= 0) {
      sum += probability;
      ++count;
    }
  segment.probability = segment.bigMove && count ? sum / count : 0;
  if (segment.probability > 0.5f && segment.end > segment.start + kMinClimbTime)
    fit_line(segment, {start + 1, end - 1});
  report_(context_, segment);
}

// Fits a line to the altitudes. Its slope is the median of the medians of all slopes, so that outliers have no
// influence.
void QVRVerticalRateSegmenter::fit_line(VerticalMotionSegment& segment, WindowRange range) {
  using SlopeBuffer = QVRRingBuffer<float, 200>;
  // These buffers are static, because they are too large for the stack; only the motion run loop uses them.
  static constinit SlopeBuffer slopes, medians;
  const auto time = [&](u32 i) { return seconds_between(segment.start, windows_.at(i).time); };
  const auto altitude = [this](u32 i) { return windows_.at(i).altitude; };
  medians.clear();
  for (u32 i = range.first; i <= range.last; ++i) {
    slopes.clear();
    for (u32 j = range.first; j <= range.last; ++j)
      if (j != i) slopes.push((altitude(i) - altitude(j)) / (time(i) - time(j)));
    medians.push(QVR_ring_median(slopes));
  }
  segment.slope = QVR_ring_median(medians);

  float intercept = 0;
  for (u32 i = range.first; i <= range.last; ++i) intercept += altitude(i) - segment.slope * time(i);
  intercept /= static_cast<float>(range.last - range.first + 1);
  medians.clear();
  for (u32 i = range.first; i <= range.last; ++i)
    medians.push(std::fabs(altitude(i) - segment.slope * time(i) - intercept));
  segment.residual = QVR_ring_median(medians);
}
