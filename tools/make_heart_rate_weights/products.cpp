#include "tools/make_heart_rate_weights/products.h"

#include <type_traits>
#include <utility>

namespace {
template <u32 kValue>
using Constant = std::integral_constant<u32, kValue>;

// Calls a function for blocks of 0 to `count`, most of them with the size kSize. The size is a constant, so that the
// compiler can keep a block in registers.
template <u32 kSize, typename Function>
void for_each_block(u32 count, Function function, u32 begin = 0) {
  for (; begin + kSize <= count; begin += kSize) function(begin, Constant<kSize>());
  if constexpr (kSize > 1) {
    if (begin < count) for_each_block<kSize / 2>(count, function, begin);
  }
}

template <u32 kRows, u32 kColumns, typename Function>
void for_each_tile(u32 rows, u32 columns, Function function) {
  for_each_block<kRows>(rows, [&](u32 row, auto height) {
    for_each_block<kColumns>(columns, [&](u32 column, auto width) { function(row, height, column, width); });
  });
}

// Adds neighbouring groups of kGroup numbers of two vectors.
template <u32 kGroup, u32... kLane>
Lanes add_adjacent_groups(const Lanes& a, const Lanes& b, std::integer_sequence<u32, kLane...>) {
  return __builtin_shufflevector(a, b, (kLane / kGroup * 2 * kGroup + kLane % kGroup)...) +
         __builtin_shufflevector(a, b, (kLane / kGroup * 2 * kGroup + kLane % kGroup + kGroup)...);
}
// Returns the totals of vectors, each in one lane.
template <u32 kGroup = 1>
Lanes sums_of_vectors(const Lanes* vectors) {
  if constexpr (kGroup == kLaneCount)
    return *vectors;
  else
    return add_adjacent_groups<kGroup>(sums_of_vectors<2 * kGroup>(vectors),
                                       sums_of_vectors<2 * kGroup>(vectors + kLaneCount / 2 / kGroup),
                                       std::make_integer_sequence<u32, kLaneCount>());
}
}  // namespace

void add_weighted_inputs(const WeightDimensions& sizes, const float* weights, const Lanes* inputs, u32 rows,
                         Lanes* outputs) {
  const auto [output_count, input_count, taps] = sizes;
  const auto add = [&, output_count, input_count, taps](u32 row, auto height, u32 output, auto width) {
    Lanes sums[height][width];
    for (u32 r = 0; r < height; ++r)
      for (u32 o = 0; o < width; ++o) sums[r][o] = outputs[(row + r) * output_count + output + o];
    const float* const first = weights + output * input_count * taps;
    for (u32 tap = 0; tap < taps; ++tap) {
      const Lanes* const from = inputs + (static_cast<s64>(row) + tap + 1 - taps) * input_count;
      for (u32 input = 0; input < input_count; ++input)
#pragma unroll
        for (u32 o = 0; o < width; ++o) {
          const float weight = first[(o * input_count + input) * taps + tap];
#pragma unroll
          for (u32 r = 0; r < height; ++r) sums[r][o] += weight * from[r * input_count + input];
        }
    }
    for (u32 r = 0; r < height; ++r)
      for (u32 o = 0; o < width; ++o) outputs[(row + r) * output_count + output + o] = sums[r][o];
  };
  if (rows == 1)
    for_each_tile<1, 16>(rows, output_count, add);
  else
    for_each_tile<4, 4>(rows, output_count, add);
}

void add_input_gradients(const WeightDimensions& sizes, const float* weights, const Lanes* output_gradients,
                         u32 rows, Lanes* input_gradients) {
  const auto [output_count, input_count, taps] = sizes;
  const auto add = [&, output_count, input_count, taps](u32 row, auto height, u32 input, auto width) {
    Lanes sums[height][width];
    for (u32 r = 0; r < height; ++r)
      for (u32 i = 0; i < width; ++i) sums[r][i] = input_gradients[(row + r) * input_count + input + i];
    for (u32 tap = 0; tap < taps; ++tap) {
      const Lanes* const from = output_gradients + (row + taps - 1 - tap) * output_count;
      const float* const first = weights + input * taps + tap;
      for (u32 output = 0; output < output_count; ++output)
#pragma unroll
        for (u32 i = 0; i < width; ++i) {
          const float weight = first[(output * input_count + i) * taps];
#pragma unroll
          for (u32 r = 0; r < height; ++r) sums[r][i] += weight * from[r * output_count + output];
        }
    }
    for (u32 r = 0; r < height; ++r)
      for (u32 i = 0; i < width; ++i) input_gradients[(row + r) * input_count + input + i] = sums[r][i];
  };
  if (rows == 1)
    for_each_tile<1, 16>(rows, input_count, add);
  else
    for_each_tile<4, 4>(rows, input_count, add);
}

void add_weight_gradients(const WeightDimensions& sizes, const Lanes* inputs, const Lanes* output_gradients,
                          u32 rows, float* weight_gradients) {
  constexpr u32 kCached = 32;  // rows that fit into the first-level cache
  const auto [output_count, input_count, taps] = sizes;
  for (; rows > kCached; rows -= kCached) {
    add_weight_gradients(sizes, inputs, output_gradients, kCached, weight_gradients);
    inputs += kCached * input_count;
    output_gradients += kCached * output_count;
  }
  const auto add = [&, output_count, input_count, taps](u32 output, auto height, u32 input, auto width) {
    for (u32 tap = 0; tap < taps; ++tap) {
      Lanes sums[kLaneCount] = {};
      const Lanes* from = inputs + (static_cast<s64>(tap) + 1 - taps) * input_count + input;
      const Lanes* to = output_gradients + output;
      for (u32 row = 0; row < rows; ++row, from += input_count, to += output_count)
#pragma unroll
        for (u32 o = 0; o < height; ++o)
#pragma unroll
          for (u32 i = 0; i < width; ++i) sums[o * width + i] += to[o] * from[i];
      const Lanes gradients = sums_of_vectors(sums);
      for (u32 o = 0; o < height; ++o)
        for (u32 i = 0; i < width; ++i)
          weight_gradients[((output + o) * input_count + input + i) * taps + tap] += gradients[o * width + i];
    }
  };
  for_each_tile<4, 4>(output_count, input_count, add);
}
