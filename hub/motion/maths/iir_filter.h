// A recursive filter for one signal, in direct form I. It lets its first values through and filters from there on.
#pragma once
#include "hub/motion/maths/ring_buffer.h"

struct QVRIIRCoefficients {
  const float* b;  // of the inputs, from the newest on: order + 1
  const float* a;  // of the outputs, as many
  u8 order;
};

template <u32 kOrder>
class QVRIIRFilter {
 public:
  constexpr explicit QVRIIRFilter(const QVRIIRCoefficients& coefficients) : coefficients_(&coefficients) {}

  constexpr float filter(float input) {
    const auto [b, a, order] = *coefficients_;
    inputs_.push(input);
    output_ = input;
    if (outputs_.count() >= order) {
      const u32 in = inputs_.count() - 1, out = outputs_.count();
      float sum = 0;
      for (u32 i = 0; i <= order; ++i) sum += b[i] * inputs_.at(in - i);
      for (u32 i = 1; i <= order; ++i) sum -= a[i] * outputs_.at(out - i);
      output_ = sum / a[0];
    }
    outputs_.push(output_);
    return output_;
  }
  constexpr float output() const { return output_; }  // the last one
  constexpr void reset() { *this = QVRIIRFilter(*coefficients_); }

 private:
  const QVRIIRCoefficients* coefficients_;
  float output_ = 0;
  QVRRingBuffer<float, kOrder + 1> inputs_, outputs_;
};
