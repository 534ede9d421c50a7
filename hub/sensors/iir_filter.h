// A recursive filter of up to sixth order, for one stream of samples or for three parallel streams.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

struct FilterDesign {
  std::span<const float> numerator;    // order + 1 coefficients
  std::span<const float> denominator;  // without the leading 1
  u32 settling;                        // number of samples until the filter's output is valid
};

class IIRFilter {
 public:
  constexpr IIRFilter() = default;

  void init(const FilterDesign& design);
  void reset();
  std::array<s32, 3> step(const std::array<s32, 3>& inputs);  // all values have 16 fractional bits
  s32 step(s32 input) { return step(std::array{input, 0, 0})[0]; }
  bool has_settled() const { return count_ > settling_; }

 private:
  static constexpr u32 kMaxOrder = 6;
  using Values [[gnu::vector_size(16)]] = float;  // one element for each stream

  u32 order_ = 0, settling_ = 0;
  std::array<float, kMaxOrder + 1> numerator_{};  // unused coefficients are 0
  std::array<float, kMaxOrder> denominator_{};
  std::array<Values, kMaxOrder + 1> inputs_{};  // newest value first
  std::array<Values, kMaxOrder> outputs_{};
  Values feedback_{};  // contribution of the previous outputs to the next output
  u32 count_ = 0;
};
