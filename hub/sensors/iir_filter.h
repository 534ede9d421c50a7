// A recursive filter of an order up to 6, for one stream of samples or for three side by side.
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
  std::array<s32, 3> step(const std::array<s32, 3>& inputs);  // all with 16 bits of fraction
  s32 step(s32 input) { return step(std::array{input, 0, 0})[0]; }
  bool has_settled() const { return count_ > settling_; }

 private:
  static constexpr u32 kHighestOrder = 6;
  using Values [[gnu::vector_size(16)]] = float;  // of the streams

  u32 order_ = 0, settling_ = 0;
  std::array<float, kHighestOrder + 1> numerator_{};  // 0 from the order on
  std::array<float, kHighestOrder> denominator_{};
  std::array<Values, kHighestOrder + 1> inputs_{};  // the newest first
  std::array<Values, kHighestOrder> outputs_{};
  Values feedback_{};  // of the outputs on the next one
  u32 count_ = 0;
};
