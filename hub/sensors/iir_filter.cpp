#include "hub/sensors/iir_filter.h"

#include <algorithm>
#include <numeric>

#include "hub/framework/log.h"

namespace {
template <typename History>
void push(History& history, float newest) {
  std::ranges::copy_backward(std::span(history).first(history.size() - 1), history.end());
  history[0] = newest;
}
template <typename History>
float weigh(std::span<const float> weights, const History& history) {
  return std::inner_product(weights.begin(), weights.end(), history.begin(), 0.0f);
}
}  // namespace

void IIRFilter::init(const FilterDesign& design) {
  const u64 order = design.denominator.size();
  if (order > kHighestOrder) HMX_assert_fail(order);
  if (design.numerator.size() != order + 1) HMX_assert_fail(design.numerator.size());
  design_ = design;
  reset();
}

void IIRFilter::reset() {
  inputs_ = {};
  outputs_ = {};
  count_ = 0;
}

s32 IIRFilter::step(s32 input) {
  constexpr u32 kMost = 0xFFFF'FFFE;
  if (count_ < kMost) ++count_;
  if (design_.denominator.empty()) return input;
  push(inputs_, static_cast<float>(input) / 65536);
  const float output = weigh(design_.numerator, inputs_) - weigh(design_.denominator, outputs_);
  push(outputs_, output);
  return static_cast<s32>(output * 65536);
}
