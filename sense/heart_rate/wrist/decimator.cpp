#include "sense/heart_rate/wrist/decimator.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "common/numeric.h"

namespace {
constexpr double kPi = 3.14159265358979;

// Designs a low-pass filter: sin(x) / x with a Hamming window. Its centre may be between two samples.
template <std::size_t taps>
void design_low_pass_filter(std::array<float, taps>& filter, double middle, double band, double sum) {
  for (std::size_t i = 0; i < taps; ++i) {
    const double x = static_cast<double>(i) - middle, angle = kPi * band * x;
    const double window = 0.54 + 0.46 * std::cos(2 * kPi * x / taps);
    filter[i] = static_cast<float>((x == 0 ? 1 : std::sin(angle) / angle) * band * window);
  }
  const double scale = sum / std::accumulate(filter.begin(), filter.end(), 0.0);
  for (float& value : filter) value = static_cast<float>(value * scale);
}
}  // namespace

template <u32 taps>
void Decimator::Window<taps>::push(float value) {
  std::copy_backward(values.begin(), values.end() - 1, values.end());
  values[0] = value;
}

// The first stage alternately needs three and two new samples for an output, but its outputs must represent times that
// are 2.5 samples apart. Therefore the centre of the stage's filter is a quarter of a sample later than the middle of
// its taps, and every other output uses the reversed filter, whose centre is a quarter of a sample earlier.
Decimator::Decimator() {
  design_low_pass_filter(first_, 63.75, 0.371593, 1.0106713);
  design_low_pass_filter(second_, 127.5, 0.185797, 1);
  reset();
}

void Decimator::reset() {
  for (u32 axis = 0; axis < kAxisCount; ++axis) {
    first_windows_[axis].values.fill(0);
    second_windows_[axis].values.fill(0);
  }
  has_started_ = takes_two_ = false;
  samples_ = halves_ = warm_up_ = next_ = 0;
}

float Decimator::filter_first_stage(u32 axis) const {
  const auto& values = first_windows_[axis].values;
  return takes_two_ ? std::inner_product(values.begin(), values.end(), first_.rbegin(), 0.f)
                    : std::inner_product(values.begin(), values.end(), first_.begin(), 0.f);
}

float Decimator::filter_second_stage(u32 axis) const {
  const auto& values = second_windows_[axis].values;
  return std::inner_product(values.begin(), values.end(), second_.begin(), 0.f);
}

bool Decimator::add(const float (&values)[kAxisCount]) {
  for (u32 axis = 0; axis < kAxisCount; ++axis) first_windows_[axis].push(values[axis]);
  const u32 factor = takes_two_ ? 2 : 3;
  if (++samples_ < factor && has_started_) return false;
  for (u32 axis = 0; axis < kAxisCount; ++axis) second_windows_[axis].push(filter_first_stage(axis));
  has_started_ = true;
  takes_two_ = !takes_two_;
  samples_ = 0;
  return ++halves_ == 5 && add_output();
}

bool Decimator::add_output() {
  halves_ = 0;
  for (u32 axis = 0; axis < kAxisCount; ++axis)
    block_[axis][next_] = float_to_q_sat(26, std::clamp(filter_second_stage(axis), -32.f, 31.9999f));
  if (warm_up_ < kWarmUpOutputCount) {
    ++warm_up_;
    return false;
  }
  next_ = (next_ + 1) % kBlockSize;
  return next_ == 0;
}
