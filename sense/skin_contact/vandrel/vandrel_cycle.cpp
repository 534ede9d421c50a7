#include "sense/skin_contact/vandrel/vandrel_cycle.h"

#include <algorithm>
#include <new>
#include <utility>

namespace {
s32 to_fixed_point(float value) { return float_to_q_sat(8, value); }

// Delays a series of values: stores the new value in place of the oldest one, which it returns. The first value fills
// the complete delay line.
template <typename ChannelValues, u32 delay>
ChannelValues delayed(ChannelValues (&line)[delay], u32 oldest, const ChannelValues& row, bool is_first) {
  if (is_first) std::fill(std::begin(line), std::end(line), row);
  return std::exchange(line[oldest], row);
}
}  // namespace

void VandrelCycle::begin(bool is_fast) {
  new (this) VandrelCycle();  // constructed in place, since a copy would be too large for the stack
  is_fast_ = is_fast;
}

u32 VandrelCycle::samples_per_row(u16 code) const {
  if (code < kUnfilteredSampleCount || code >= kFirstInfraredSampleCode) return 1;
  if (code >= kFirstRedSampleCode) return 2;
  const bool is_pulse = std::ranges::find(kPulseSampleCodes, code) != std::end(kPulseSampleCodes);
  if (!is_pulse) return 0;
  return is_fast_ ? kMaxSamplesPerRow : 1;
}

void VandrelCycle::add(u16 code, const VandrelSample& sample, bool is_usable) {
  if (code < kUnfilteredSampleCount) counts_[code] = 0;
  if (code >= kSampleCodeCount || has_all_samples(code)) return;
  if (is_usable) last_[code] = sample;
  lacks_sample_ |= !is_usable;
  values_[code][counts_[code]++] = static_cast<float>(last_[code].dark_minus_lit());
}

bool VandrelCycle::is_complete() const {
  for (u16 code = 0; code < kSampleCodeCount; ++code)
    if (!has_all_samples(code)) return false;
  return true;
}

float VandrelCycle::filter_red_channel(u32 channel) {
  constexpr float kFilter[kFilterTapCount] = {-0.0133f, 0.0351f,  0.0057f, -0.0533f, -0.0568f,
                                              0.0818f,  0.2984f,  0.4053f, 0.2984f,  0.0818f,
                                              -0.0568f, -0.0533f, 0.0057f, 0.0351f,  -0.0133f};
  const float* const values = values_[kFirstRedSampleCode + channel];
  auto& [baseline, recent] = red_filters_[channel];
  if (!has_begun_) baseline = values[0];
  for (u32 i = 0; i < 2; ++i) {
    std::copy_backward(recent.begin(), recent.end() - 1, recent.end());
    recent[0] = values[i] - baseline;
  }
  float sum = 0;
  for (u32 i = 0; i < kFilterTapCount; ++i) sum += kFilter[i] * recent[i];
  return sum + baseline;
}

float VandrelCycle::filter_pulse(u32 channel) {
  constexpr float kSections[2][5] = {{1, -1.33053f, 1, -1.49993f, 0.733739f},
                                     {1, 0.158017f, 1, -1.074685f, 0.321482f}};
  constexpr float kGains[] = {0.3492445f, 0.114362635f};
  const float* const values = values_[kPulseSampleCodes[channel]];
  if (!is_fast_) return values[0];
  auto& [baseline, state] = pulse_filters_[channel];
  if (!has_begun_) baseline = values[0];
  float result = 0;
  for (u32 i = 0; i < kMaxSamplesPerRow; ++i) {
    result = values[i] - baseline;
    for (u32 section = 0; section < 2; ++section) {
      biquad_cascade one{0, 1, kSections[section], &state[2 * section]};
      biquad_cascade_run(&one, &result, &result, 1, kGains[section]);
    }
  }
  return result + baseline;
}

void VandrelCycle::finish(VandrelMeasurementRow* row) {
  ChannelValues<kPulseSampleCount> pulse;
  ChannelValues<kSampleCountPerColour> infrared;
  for (u32 i = 0; i < kPulseSampleCount; ++i) pulse[i] = filter_pulse(i);
  for (u32 i = 0; i < kSampleCountPerColour; ++i) {
    row->red[i] = to_fixed_point(filter_red_channel(i));
    infrared[i] = values_[kFirstInfraredSampleCode + i][0];
  }
  pulse = delayed(pulse_, oldest_, pulse, !has_begun_);
  infrared = delayed(infrared_, oldest_, infrared, !has_begun_);
  oldest_ = (oldest_ + 1) % kDelayedRowCount;
  std::ranges::transform(pulse, row->pulse, to_fixed_point);
  std::ranges::transform(infrared, row->infrared, to_fixed_point);
  for (u32 i = 0; i < kUnfilteredSampleCount; ++i) {
    row->plain[i] = to_fixed_point(values_[i][0]);
    row->plain_dark[i] = to_fixed_point(static_cast<float>(last_[i].dark));
  }
  missing_.vandrel_subst_count(std::exchange(lacks_sample_, false));
  has_begun_ = true;
  counts_ = {};
}
