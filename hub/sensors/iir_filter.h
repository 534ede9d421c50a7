// A recursive filter for one stream of samples, of an order up to 6.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

struct FilterDesign {
  std::span<const float> numerator;    // order + 1
  std::span<const float> denominator;  // without the leading 1
  u32 settling;                        // samples after which its output is worth something
};

class IIRFilter {
 public:
  constexpr IIRFilter() = default;

  void init(const FilterDesign& design);
  void reset();
  s32 step(s32 input);  // both with 16 bits of fraction
  bool has_settled() const { return count_ > design_.settling; }

 private:
  static constexpr u32 kHighestOrder = 6;

  FilterDesign design_{};
  std::array<float, kHighestOrder + 1> inputs_{};  // the newest first
  std::array<float, kHighestOrder> outputs_{};
  float feedback_ = 0;  // of the outputs on the next one
  u32 count_ = 0;
};
