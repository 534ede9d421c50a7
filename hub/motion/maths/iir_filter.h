// Recursive filters in direct form I. The first inputs are returned unfiltered, until there are enough for the filter.
#pragma once
#include "hub/motion/maths/vector.h"

struct QVRIIRCoefficients {
  const float* b;  // `order + 1` coefficients of the inputs, beginning with the newest
  const float* a;  // the same number of coefficients for the outputs
  u8 order;
};

template <u32 kOrder>
class QVRIIRFilter {
 public:
  constexpr explicit QVRIIRFilter(const QVRIIRCoefficients& coefficients) : coefficients_(&coefficients) {}

  constexpr float filter(float input) {
    const auto [b, a, order] = *coefficients_;
    float output = input;
    if (count_ < order) {
      ++count_;
    } else {
      output *= b[0];
      for (u32 i = 0; i < order; ++i) output += b[i + 1] * inputs_[i];
      for (u32 i = 0; i < order; ++i) output -= a[i + 1] * outputs_[i];
      output /= a[0];
    }
    for (u32 i = order; i-- > 1;) {
      inputs_[i] = inputs_[i - 1];
      outputs_[i] = outputs_[i - 1];
    }
    inputs_[0] = input;
    outputs_[0] = output;
    return output;
  }
  constexpr float output() const { return outputs_[0]; }  // the last output
  constexpr void reset() { *this = QVRIIRFilter(*coefficients_); }

 private:
  const QVRIIRCoefficients* coefficients_;
  u32 count_ = 0;
  float inputs_[kOrder]{}, outputs_[kOrder]{};  // the newest values come first
};

// Filters each axis of a vector separately.
template <u32 kOrder>
class QVRIIRFilter3 {
 public:
  constexpr explicit QVRIIRFilter3(const QVRIIRCoefficients& coefficients)
      : x_(coefficients), y_(coefficients), z_(coefficients) {}

  constexpr Vector3 filter(Vector3 input) {
    return {x_.filter(input.x), y_.filter(input.y), z_.filter(input.z)};
  }

 private:
  QVRIIRFilter<kOrder> x_, y_, z_;
};
