#include "sense/variants/second_generation/heart_rate/drossel/beats.h"

#include <algorithm>

namespace {
// Half of each filter, in 1/128; the other half mirrors it.
constexpr s16 kPulseFilterHalves[DrosselBeats::kFilterTableCount][9] = {{4, 8, 14, 20, 22, 14, -6, -30, -48},
                                                                        {1, 4, 11, 20, 28, 25, 3, -33, -61},
                                                                        {0, 2, 6, 16, 31, 38, 17, -32, -78},
                                                                        {0, 1, 3, 12, 29, 45, 31, -29, -93},
                                                                        {0, 0, 0, 3, 18, 58, 90, 1, -170}};

constexpr auto kPulseFilters = [] {
  std::array<std::array<float, 18>, DrosselBeats::kFilterTableCount> taps{};
  for (u32 table = 0; table < taps.size(); ++table)
    for (u32 i = 0; i < 9; ++i) taps[table][i] = taps[table][17 - i] = kPulseFilterHalves[table][i] / 128.f;
  return taps;
}();

template <std::size_t size>
void push_front(std::array<float, size>& values, float value) {
  std::shift_right(values.begin(), values.end(), 1);
  values[0] = value;
}
}  // namespace

float DrosselBeats::filter(float sample) {
  const float passed =
      0.400391f * sample - 0.400391f * samples_[1] + 1.0195f * filtered_[0] - 0.19922f * filtered_[1];
  samples_[1] = samples_[0];
  samples_[0] = sample;
  filtered_[1] = filtered_[0];
  filtered_[0] = passed;
  std::shift_left(pulse_.begin(), pulse_.end(), 1);
  pulse_.back() = passed;

  const auto& taps = kPulseFilters[table_];
  float output = taps[0] * passed;
  for (u32 i = 1; i < taps.size(); ++i) output += taps[i] * pulse_[i - 1];
  return output;
}

bool DrosselBeats::step(float sample) {
  constexpr float kShortest = 4;
  const float output = filter(sample), before = last_output_;
  last_output_ = output;
  ++since_beat_;
  peak_ = std::max(peak_, output);
  if (before <= 0 || output >= 0 || since_beat_ <= kShortest) return false;
  // Time from the previous sample to the zero crossing, in sample intervals.
  const float behind = before / (before - output);
  push_front(intervals_, since_beat_ + behind);
  push_front(peaks_, peak_);
  since_beat_ = -behind;
  peak_ = 0;
  return true;
}

bool DrosselBeats::add(float light) {
  if (!has_baseline_) baseline_ = light;
  has_baseline_ = true;
  light -= baseline_;
  const float halfway = (last_light_ + light) / 2;
  last_light_ = light;
  const bool was_before = step(halfway);
  return step(light) || was_before;
}
