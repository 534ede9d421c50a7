// Cuts a course of speeds into stretches of steady speed: as few as explain it well.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

class SpeedPartition {
 public:
  static constexpr u32 kMostSpeeds = 300, kMostBoundaries = 37;

  // Where stretches end, the latest first.
  std::span<const u16> find(std::span<const float> speeds);

 private:
  void measure_costs(std::span<const float> speeds, u32 first);
  float choose_penalty(std::span<const float> speeds) const;
  void choose_best(u32 end, float penalty);

  // Of the speeds up to each one: the least cost, and where the last stretch of it begins.
  std::array<float, kMostSpeeds + 1> best_{};
  std::array<u16, kMostSpeeds + 1> back_{};
  std::array<float, kMostSpeeds> cost_{};      // of the stretch from each place to the end in question
  std::array<u16, kMostSpeeds> candidates_{};  // for beginnings
  u32 candidate_count_ = 0;
  std::array<u16, kMostBoundaries> boundaries_{};
};
