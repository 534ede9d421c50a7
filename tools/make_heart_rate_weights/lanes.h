// Vectors with one number for each of 16 people, who are simulated and learned from together.
#pragma once
#include <array>
#include <bit>

#include "common/types.h"

// All files of a program are compiled for the same processor, so they agree how to return a vector.
#pragma clang diagnostic ignored "-Wpsabi"

constexpr u32 kLaneCount = 16;
using Lanes [[gnu::vector_size(4 * kLaneCount)]] = float;
using LaneBits [[gnu::vector_size(4 * kLaneCount)]] = u32;
using LaneIntegers [[gnu::vector_size(4 * kLaneCount)]] = s32;

inline Lanes broadcast(float value) { return Lanes{} + value; }
inline Lanes max_of(Lanes a, Lanes b) { return a > b ? a : b; }
inline Lanes min_of(Lanes a, Lanes b) { return a < b ? a : b; }
inline Lanes clamp_lanes(Lanes x, float low, float high) {
  return min_of(max_of(x, broadcast(low)), broadcast(high));
}
inline float total(const Lanes& lanes) {
  float sum = 0;
  for (u32 i = 0; i < kLaneCount; ++i) sum += lanes[i];
  return sum;
}

inline Lanes exponential(Lanes x) {
  const Lanes power = clamp_lanes(x * 1.44269504f, -126, 126);  // of two
  const LaneIntegers whole = __builtin_convertvector(power + 126.5f, LaneIntegers) - 126;
  const Lanes rest = (power - __builtin_convertvector(whole, Lanes)) * 0.693147181f;
  const Lanes factor =
      1 + rest * (1 + rest * (0.5f + rest * (1 / 6.f + rest * (1 / 24.f + rest * (1 / 120.f + rest / 720)))));
  return factor * std::bit_cast<Lanes>((whole + 127) << 23);
}
// Returns the cosine of an angle in turns.
inline Lanes cosine(Lanes turns) {
  const LaneIntegers whole =
      __builtin_convertvector(turns + (turns < 0 ? broadcast(-0.5f) : broadcast(0.5f)), LaneIntegers);
  const Lanes angle = (turns - __builtin_convertvector(whole, Lanes)) * 6.28318531f, square = angle * angle;
  return 1 - square *
                 (1 / 2.f -
                  square * (1 / 24.f -
                            square * (1 / 720.f - square * (1 / 40320.f -
                                                            square * (1 / 3628800.f - square / 479001600)))));
}
inline Lanes square_root(Lanes x) {
  for (u32 i = 0; i < kLaneCount; ++i) x[i] = __builtin_sqrtf(x[i]);
  return x;
}
inline Lanes sigmoid(Lanes x) { return 1 / (1 + exponential(-x)); }
inline Lanes hyperbolic_tangent(Lanes x) { return 1 - 2 / (1 + exponential(2 * x)); }

// Logarithm of positive numbers.
inline Lanes logarithm(Lanes x) {
  const LaneBits bits = std::bit_cast<LaneBits>(x) - 0x3F3504F3;  // the square root of 0.5
  const Lanes exponent = __builtin_convertvector(std::bit_cast<LaneIntegers>(bits) >> 23, Lanes);
  const Lanes factor = std::bit_cast<Lanes>((bits & 0x7FFFFF) + 0x3F3504F3);
  const Lanes ratio = (factor - 1) / (factor + 1), square = ratio * ratio;
  return exponent * 0.693147181f + 2 * ratio * (1 + square * (1 / 3.f + square * (0.2f + square / 7)));
}
