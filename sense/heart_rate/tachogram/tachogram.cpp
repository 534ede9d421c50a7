#include "sense/heart_rate/tachogram/tachogram.h"

#include <cmath>
#include <cstring>
#include <limits>
#include <utility>

#include "sense/platform/timebase.h"

namespace {
constexpr u32 kSamplesPerHalfSecond = kTachogramSampleRate / 2;
constexpr float kNoiseDecay = 0.9970746f;  // decay per sample: e^(-0.75 / 256)
constexpr float kMaxRateDifference = 10;
constexpr float kSecondsPerMinute = 60;

float mean(TachogramValues values) {
  return (values[0] + values[1] + values[2] + values[3]) / kTachogramChannelCount;
}

float rate_between(const Peak& before, const Peak& peak) {
  return kSecondsPerMinute / (static_cast<float>(peak.index - before.index) / kTachogramSampleRate);
}
}  // namespace

TachogramInput TachogramInput::interpolate(const TachogramInput& next, u32 quarters) const {
  const float share = static_cast<float>(quarters) / 4;
  const auto between = [&](auto from, auto to) { return from + (to - from) * share; };
  TachogramInput result = next;
  result.lacks_motion |= lacks_motion;
  result.has_bad_sample |= has_bad_sample;
  result.saturated |= saturated;
  result.number = number + (next.number - number) * quarters / 4;
  result.time = time + (next.time - time) * quarters / 4;
  for (u32 i = 0; i < 3; ++i) result.acceleration[i] = between(acceleration[i], next.acceleration[i]);
  result.dark = between(dark, next.dark);
  result.lit = between(lit, next.lit);
  return result;
}

Tachogram::Filters::Filters(bool is_slow) {
  static constexpr float kSlow[4][5] = {{1, 2, 1, -1.860774517f, 0.866980731f},
                                        {1, 2, 1, -1.93169415f, 0.9406569f},
                                        {1, -2, 1, -1.979399204f, 0.979537487f},
                                        {1, -2, 1, -1.993533492f, 0.993633687f}};
  static constexpr float kFast[4][5] = {{1, 2, 1, -1.824895024f, 0.834406018f},
                                        {1, 2, 1, -1.913230658f, 0.926281273f},
                                        {1, -2, 1, -1.979774237f, 0.979903638f},
                                        {1, -2, 1, -1.993335724f, 0.993435442f}};
  coefficients_ = is_slow ? kSlow : kFast;
  gain_ = is_slow ? -3.4027055e-6f : -7.629534e-6f;
  reset();
}

void Tachogram::Filters::reset() {
  for (State& state : states_) state = State();
  has_first_ = false;
}

TachogramValues Tachogram::Filters::step(TachogramValues x) {
  if (!has_first_) first_ = x;
  has_first_ = true;
  x -= first_;
  for (u32 i = 0; i < 4; ++i) {
    const auto& [b0, b1, b2, a1, a2] = coefficients_[i];
    auto& [s1, s2] = states_[i];
    const TachogramValues y = s1 + b0 * x;
    s1 = s2 + b1 * x - a1 * y;
    s2 = b2 * x - a2 * y;
    x = y;
  }
  return x * gain_;
}

Tachogram::Tachogram(const TachogramSettings& settings, const TachogramCallbacks& callbacks,
                     const AxisMedians& medians)
    : settings_(settings),
      callbacks_(callbacks),
      medians_(medians),
      light_(settings.max_beats_per_minute < 180),
      darkness_(settings.max_beats_per_minute < 180) {}

void Tachogram::tachogram_timebase_restart(float offset) {
  result_ = {.elapsed = result_.elapsed, .restart_offset = offset};
  level_ = 0;
  gap_ = 0;
  is_saturated_ = false;
  tachogram_peaks_reset();
  restart_light_filters();
  darkness_.reset();
  medians_.clear();
}

void Tachogram::restart_light_filters() {
  light_.reset();
  for (PeakTracker& tracker : channel_trackers_) tracker.forget_last_value();
  rising_.forget_last_value();
  falling_.forget_last_value();
}

void Tachogram::tachogram_peaks_reset() {
  for (Ring& ring : channel_peaks_) ring.clear();
  peaks_.clear();
  has_restarted_ = true;
}

// Lets the trackers skip all samples between their last one and the first usable one after a restart, so that the times
// of later beats are correct. `time` is that of the usable sample, with which the filters begin.
void Tachogram::skip_gap_before(u64 time) {
  const double seconds = static_cast<double>(time - start_) / sensing_second;
  const u32 number = static_cast<u32>(std::lround(seconds * kTachogramSampleRate));
  const u32 next = rising_.count() + 1;  // the sample's number if there were no gap
  gap_ = number > next ? number - next : 0;
  skip_samples();
  selected_ = rising_.count();
}

void Tachogram::set_next_sample_number(u32 number) {
  last_number_ = number - 1;
  number_before_ = number - 2;
}

void Tachogram::tachogram_beat_detect(const TachogramInput& input) {
  if (is_first_ && input.has_bad_sample) return;
  const float elapsed = advance_time(input);
  add_motion(input);
  if (input.has_bad_sample) {
    count_missing_samples(1);
  } else {
    add_light_sample(input);
    if (!is_saturated_) {
      if (std::exchange(has_restarted_, false)) skip_gap_before(input.time);
      filter(input);
      find_peaks();
    }
  }
  if (elapsed < 1 / static_cast<float>(settings_.reports_per_second)) return;
  result_.elapsed = static_cast<float>(input.time - start_) / static_cast<float>(sensing_second);
  callbacks_.on_result(result_);
  result_ = {.elapsed = result_.elapsed};
}

// Returns the time since the previous result in seconds.
float Tachogram::advance_time(const TachogramInput& input) {
  if (is_first_) {
    is_first_ = false;
    start_ = input.time - sensing_second / kTachogramSampleRate;
    result_.elapsed = 0;
    last_number_ = input.number;
    number_before_ = input.number - 1;
    return 0;
  }
  const float elapsed =
      static_cast<float>(input.time - start_) / static_cast<float>(sensing_second) - result_.elapsed;
  const u32 unseen = input.number - number_before_ + gap_ - 1;
  if (!input.has_bad_sample && unseen >= kTachogramSampleRate) tachogram_timebase_restart(elapsed);
  number_before_ = last_number_;
  last_number_ = input.number;
  last_difference_ = difference_;
  return elapsed;
}

void Tachogram::add_motion(const TachogramInput& input) {
  if (input.lacks_motion || input.number % 8) return;
  float axes[3];
  std::copy_n(input.acceleration, 3, axes);
  if (settings_.takes_medians == 1) {
    medians_.push(axes);
    if (!medians_.is_full()) return;
    for (u32 i = 0; i < 3; ++i) axes[i] = medians_.value(i);
  }
  for (u32 i = 0; i < 3; ++i) {
    result_.sums[i] += axes[i];
    result_.squares[i] += axes[i] * axes[i];
  }
  ++result_.motion_count;
}

void Tachogram::count_missing_samples(u32 samples) {
  gap_ += samples;
  result_.missing = static_cast<u16>(result_.missing + samples);
}

void Tachogram::add_light_sample(const TachogramInput& input) {
  count_missing_samples(static_cast<u16>(input.number - number_before_ - 1));
  difference_ = input.lit - input.dark;
  level_ = mean(difference_ / input.drive);
  is_saturated_ = input.saturated != 0;
  if (!is_saturated_) return;
  count_missing_samples(1);
  ++result_.saturated;
}

void Tachogram::filter(const TachogramInput& input) {
  if (std::memcmp(&drive_, &input.drive, sizeof drive_) == 0) {
    for (u32 i = 0; i < gap_; ++i) light_.step(last_difference_);
  } else {
    // The light cannot be compared with its level before the change of the LEDs' current.
    restart_light_filters();
    drive_ = input.drive;
  }
  filtered_ = light_.step(difference_);
  const float noise = mean(darkness_.step(input.dark));
  noise_power_ = kNoiseDecay * noise_power_ + (1 - kNoiseDecay) * (noise * noise);
}

void Tachogram::skip_samples() {
  for (PeakTracker& tracker : channel_trackers_) tracker.skip_samples(gap_);
  rising_.skip_samples(gap_);
  falling_.skip_samples(gap_);
  gap_ = 0;
}

void Tachogram::find_peaks() {
  if (gap_) skip_samples();
  Peak peak;
  for (u32 i = 0; i < kTachogramChannelCount; ++i)
    if (channel_trackers_[i].tachogram_peak_track(filtered_[i], &peak)) channel_peaks_[i].push(peak);

  const float average = mean(filtered_), raw_mean = mean(difference_);
  if (rising_.tachogram_peak_track(average, &peak)) {
    peak.level = level_;
    peak.raw_mean = raw_mean;
    peaks_.push(peak);
  }
  if (falling_.tachogram_peak_track(-average, &peak)) {
    peak.level = noise_power_;
    peak.raw_mean = raw_mean;
    troughs_.push(peak);
  }
  if (rising_.count() >= selected_ + kTachogramSampleRate) select_beats();
}

// Selects beats that are at least half a second old. More recent maxima may still be replaced by larger ones.
void Tachogram::select_beats() {
  const u32 count = rising_.count(),
            upper = count < kSamplesPerHalfSecond ? 0 : count - kSamplesPerHalfSecond,
            lower = count <= 3 * kSamplesPerHalfSecond ? 0 : count - 3 * kSamplesPerHalfSecond;
  const float shortest = kSecondsPerMinute / static_cast<float>(settings_.max_beats_per_minute);
  const u32 window = static_cast<u32>(std::lround(kTachogramSampleRate * shortest));
  for (u32 i = 0; i < kTachogramChannelCount; ++i) {
    Ring& ring = channel_peaks_[i];
    const PeakRange merged =
        tachogram_beat_merge(ring, first_peak_from(ring, lower), window, kSamplesPerHalfSecond, upper);
    if (!*callbacks_.is_logged || merged.begin == merged.end) continue;
    log_peaks(7, static_cast<u8>(11 + i), ring, merged);
  }
  const u32 undecided = first_peak_from(peaks_, last_beat_.index + 1);
  const PeakRange beats = tachogram_beat_merge(peaks_, undecided, window, kSamplesPerHalfSecond, upper);
  for (u32 i = 1; i < peaks_.count(); ++i) {
    Peak& peak = peaks_[i];
    if (peak.index <= lower) continue;
    peak.weight = 1;
    if (peak.index >= upper) break;
    confirm_beat(peak, peaks_[i - 1], upper);
  }
  report_beats(beats);
  selected_ = count;
}

// Confirms a beat if at least one channel has a peak near it, and the time since the previous peak of each such channel
// results in about the same heart rate as the time between `before` and `beat`.
void Tachogram::confirm_beat(Peak& beat, const Peak& before, u32 end_index) const {
  const float rate = rate_between(before, beat);
  bool is_confirmed = false;
  for (const Ring& ring : channel_peaks_) {
    u32 nearest = 0, least = kSamplesPerHalfSecond;
    for (u32 i = 1; i < ring.count() && ring[i].index < end_index; ++i) {
      const u32 distance =
          ring[i].index > beat.index ? ring[i].index - beat.index : beat.index - ring[i].index;
      if (distance >= least) continue;
      least = distance;
      nearest = i;
    }
    if (!nearest) continue;
    is_confirmed = std::fabs(rate_between(ring[nearest - 1], ring[nearest]) - rate) <= kMaxRateDifference;
    if (!is_confirmed) break;
  }
  beat.weight = is_confirmed;
}

void Tachogram::report_beats(const PeakRange& beats) {
  for (u32 i = beats.begin; i < beats.end; ++i) {
    const Peak& beat = peaks_[i];
    if (has_last_beat_ && beat.index <= last_beat_.index) continue;
    callbacks_.on_beat(measure_beat_quality(beat));
    if (*callbacks_.is_logged) log_peaks(6, 4, peaks_, {i, i + 1});
    last_beat_ = beat;
    has_last_beat_ = true;
  }
}

TachogramBeat Tachogram::measure_beat_quality(const Peak& beat) const {
  float lowest = std::numeric_limits<float>::infinity(), noise_power = 0;
  for (u32 i = 0; i < troughs_.count(); ++i) {
    const Peak& trough = troughs_[i];
    if (trough.index < last_beat_.index || trough.index >= beat.index || -trough.value >= lowest) continue;
    lowest = -trough.value;
    noise_power = trough.level;
  }
  const auto percent = [](float value, float of) { return value * 100 / of; };
  const double noise = 2 * std::sqrt(2.0) * std::sqrt(double{noise_power}) / double{beat.raw_mean} * 100;
  return {.time = static_cast<float>(beat.index) / kTachogramSampleRate,
          .last_amplitude = has_last_beat_ ? percent(last_beat_.value - lowest, last_beat_.raw_mean) : 0,
          .amplitude = percent(beat.value - lowest, beat.raw_mean),
          .level = beat.level * 100,
          .noise = has_last_beat_ ? static_cast<float>(noise) : 0,
          .weight = beat.weight,
          .is_confirmed = beat.weight > 0};
}

void Tachogram::log_peaks(u8 kind, u8 stream, const Ring& ring, const PeakRange& range) {
  log_.count = range.end - range.begin;
  log_.kind = kind;
  log_.stream = stream;
  for (u32 i = 0; i < log_.count; ++i) {
    const Peak& peak = ring[range.begin + i];
    log_.peaks[i] = {peak.index, peak.value, peak.weight};
  }
  callbacks_.on_log(&log_, 7 + 12 * log_.count);
}
