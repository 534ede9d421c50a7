#include "hub/sensors/iir_filter.h"

#include "hub/framework/log.h"

namespace {
// The history moves on by one while it is weighed: this runs for every sample.
template <typename History>
float push(std::span<const float> weights, History& history, float newest) {
  float sum = 0;
  for (u64 i = weights.size() - 1; i > 0; --i) {
    history[i] = history[i - 1];
    sum += weights[i] * history[i];
  }
  history[0] = newest;
  return sum + weights[0] * newest;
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
  feedback_ = 0;
  count_ = 0;
}

s32 IIRFilter::step(s32 input) {
  constexpr u32 kMost = 0xFFFF'FFFE;
  if (count_ < kMost) ++count_;
  if (design_.denominator.empty()) return input;
  const float output = push(design_.numerator, inputs_, static_cast<float>(input) / 65536) - feedback_;
  feedback_ = push(design_.denominator, outputs_, output);
  return static_cast<s32>(output * 65536);
}
