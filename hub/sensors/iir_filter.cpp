#include "hub/sensors/iir_filter.h"

#include <algorithm>

#include "hub/framework/log.h"

namespace {
// Calculates the weighted sum of the history and shifts the history in the same pass, because this runs for every
// sample.
template <typename Values, std::size_t size>
Values push(const std::array<float, size>& weights, std::array<Values, size>& history, Values newest) {
  Values sum{};
#pragma GCC unroll 6
  for (u64 i = size - 1; i > 0; --i) {
    history[i] = history[i - 1];
    sum += weights[i] * history[i];
  }
  history[0] = newest;
  return sum + weights[0] * newest;
}
}  // namespace

void IIRFilter::init(const FilterDesign& design) {
  const u64 order = design.denominator.size();
  if (order > kMaxOrder) HMX_assert_fail(order);
  if (design.numerator.size() != order + 1) HMX_assert_fail(design.numerator.size());
  order_ = static_cast<u32>(order);
  settling_ = design.settling;
  numerator_ = {};
  denominator_ = {};
  std::ranges::copy(design.numerator, numerator_.begin());
  std::ranges::copy(design.denominator, denominator_.begin());
  reset();
}

void IIRFilter::reset() {
  inputs_ = {};
  outputs_ = {};
  feedback_ = Values{};
  count_ = 0;
}

std::array<s32, 3> IIRFilter::step(const std::array<s32, 3>& inputs) {
  constexpr u32 kMax = 0xFFFF'FFFE;
  if (count_ < kMax) ++count_;
  if (!order_) return inputs;
  using IntegerValues [[gnu::vector_size(16)]] = s32;
  const auto [x, y, z] = inputs;
  const Values input = __builtin_convertvector(IntegerValues{x, y, z, 0}, Values) / 65536;
  const Values output = push(numerator_, inputs_, input) - feedback_;
  feedback_ = push(denominator_, outputs_, output);
  const IntegerValues result = __builtin_convertvector(output * 65536, IntegerValues);
  return {result[0], result[1], result[2]};
}
