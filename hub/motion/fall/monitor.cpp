#include "hub/motion/fall/monitor.h"

#include "common/durations.h"
#include "hub/motion/maths/order.h"

namespace {
constexpr u64 kGracePeriod = 7'680'000, kEarlyEvaluationDelay = 10'240'000;
}  // namespace

void PostImpactMonitor::start(u64 impact, u8 operatingMode) {
  impact_ = impact;
  operating_mode_ = operatingMode;
  for (WindowSums& sums : axes_) sums = {};
  motion_ = tilt_ = {};
  quiet_ = still_ = getting_up_ = active_ = {};
  step_updates_ = 0;
  walks_ = false;
  std::fill(std::begin(readings_), std::end(readings_), -1.f);
  peak_count_ = class10s_ = class25s_ = -1;
  peak_irregularity_ = jolt_spread_ = -1;
  events_ = {};
  rotation_variations_.clear();
}

std::optional<PostImpactMonitor::Window> PostImpactMonitor::add(Vector3 acceleration, u64 time) {
  constexpr s32 kSamples = 100;
  for (u32 axis = 0; axis < 3; ++axis) axes_[axis].add(acceleration[axis]);
  if (peak_count_ < 0 && has_elapsed_since_impact(5 * kSecond, time)) evaluate_peaks(time);
  if (class10s_ < 0 && has_elapsed_since_impact(10 * kSecond, time))
    class10s_ = count_jolts(15 * kSecond, 10 * kSecond, time);
  if (class25s_ < 0 && has_elapsed_since_impact(24'900'000, time))
    class25s_ = count_jolts(29'900'000, 24'900'000, time);
  store_rhythm_values();
  if (axes_[0].count < kSamples || !motion_.count) return {};
  return close_window(time);
}

void PostImpactMonitor::add_motion(Vector3 acceleration, float tilt) {
  motion_.add(vec3Norm(acceleration));
  tilt_.add(tilt);
}

void PostImpactMonitor::add_rotation_variation(float turning, u64 time) {
  if (has_elapsed_since_impact(3 * kSecond, time)) rotation_variations_.push(turning);
}

bool PostImpactMonitor::add_steps(u32 count, u64 time) {
  step_updates_ =
      time > impact_ && has_elapsed_since_impact(kGracePeriod, time) && count ? step_updates_ + 1 : 0;
  walks_ |= step_updates_ >= 2;
  return walks_;
}

void PostImpactMonitor::add_events(const EventWindow& window) {
  if (window.flags == EventWindow::kNone || !(window.flags & EventWindow::kRegularRotations)) return;
  if (window.start > impact_ + kSecond || window.end > impact_ + kSecond) events_ = window;
}

// Measures how regular the hard peaks are. Hammering and running cause peaks at equal intervals.
void PostImpactMonitor::evaluate_peaks(u64 time) {
  float intervals[10];
  u32 count = 0;
  u64 last = 0;
  for (u32 i = 0; i < history_.peaks.count(); ++i) {
    const u64 peak = history_.peaks.at(i).time;
    if (peak + 10 * kSecond < time) continue;
    if (count++) intervals[count - 2] = peak > last ? static_cast<float>(peak - last) : 0;
    last = peak;
  }
  peak_count_ = static_cast<s32>(count);
  peak_irregularity_ = 0;
  if (count < 4) return;

  const u32 n = count - 1;
  float sum = 0;
  for (u32 i = 0; i < n; ++i) sum += intervals[i];
  QVR_selection_sort(std::span(intervals, n), [](float a, float b) { return a > b; });
  peak_irregularity_ = (intervals[3 * n / 4] - intervals[n / 4]) * static_cast<float>(n) / sum;
}

s32 PostImpactMonitor::count_jolts(u64 window, u64 offset, u64 now) {
  s32 count = 0;
  float weights = 0, times = 0, squares = 0;
  for (u32 i = 0; i < history_.jolts.count(); ++i) {
    const Jolt& jolt = history_.jolts.at(i);
    if (jolt.peak_time > now || jolt.peak_time + window < now) continue;
    ++count;
    const s64 since = static_cast<s64>(jolt.peak_time + window - impact_ - offset);
    const float time = static_cast<float>(since / 10'000);  // in hundredths of a second
    weights += jolt.jump;
    times += jolt.jump * time;
    squares += jolt.jump * time * time;
  }
  weights = std::max(weights, 1e-7f);
  const float mean = times / weights;
  jolt_spread_ = squares / weights - mean * mean;
  return count;
}

bool PostImpactMonitor::is_restless() const {
  const float most = class25s_ >= 0 ? 800'000 : 150'000;
  return jolt_count() > 3 || (jolt_count() == 3 && jolt_spread_ >= most);
}

void PostImpactMonitor::store_rhythm_values() {
  const u64 since[] = {impact_ + 2'560'000, impact_ - std::min<u64>(impact_, 2'560'000),
                       impact_ + kEarlyEvaluationDelay};
  for (u32 i = 0; i < 3; ++i)
    if (readings_[i] < 0 && history_.rhythm.bandTime[i] >= since[i])
      readings_[i] = history_.rhythm.bandValue[i];
}

PostImpactMonitor::Window PostImpactMonitor::close_window(u64 time) {
  constexpr u32 kLongEnough = 5;
  float most = 0;
  for (const WindowSums& axis : axes_) most = std::max(most, std::fabs(axis.variance()));
  const float shaking = std::sqrt(most), motion = motion_.mean(), tilt = tilt_.mean();
  const Vector3 mean{axes_[0].mean(), axes_[1].mean(), axes_[2].mean()};
  const float x = axes_[0].variance(), across = std::max(axes_[1].variance(), axes_[2].variance());
  const float off_gravity = std::fabs(vec3Norm(mean) - 1);
  for (WindowSums& sums : axes_) sums = {};
  motion_ = tilt_ = {};

  const bool breathes = x > 0.0225f && x < 0.1f && across < 0.01f;
  const bool lies_still =
      shaking < (operating_mode_ == kCyclingMode ? 0.32f : 0.2f) && off_gravity < 0.12f && motion < 2;
  const bool is_later = has_elapsed_since_impact(kGracePeriod, time);
  quiet_.add((shaking < 0.15f || breathes) && off_gravity < 0.09f && motion < 1.5f);
  still_.add(lies_still);
  getting_up_.add(is_later && tilt < -45 && shaking > 0.1f);
  active_.add(is_later && !lies_still);

  const bool gets_up = getting_up_.now >= kLongEnough;
  return {{time, still_.longest, quiet_.total, quiet_.longest},
          history_.rhythm.bandTime[QVRRhythmicMotionListener::k25Hz] >= impact_ + kEarlyEvaluationDelay,
          gets_up,
          !gets_up && active_.now >= kLongEnough};
}

bool PostImpactMonitor::is_off_wrist() const {
  constexpr float kMax = 0.0042f,
                  kCalm = 0.00259f;  // mean deviations of the rotation rate, in radians a second
  u32 calm = 0;
  for (u32 i = 0; i < rotation_variations_.count(); ++i) {
    if (rotation_variations_.at(i) > kMax) return false;
    calm += rotation_variations_.at(i) <= kCalm;
  }
  return calm > 5;
}
