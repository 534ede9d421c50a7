// The hardware's tables of gains have 17 entries for each colour at even distances. So a compensator's keys are spread over
// them, each near its place, and the hardware is told positions between them.
#pragma once
#include "display/compensation/table.h"

class GainSampler {
 public:
  static constexpr u32 kEntries = 17;
  using Words = std::array<u32, 3 * kEntries>;  // colour after colour, 13.19

  explicit GainSampler(u32 step = 0) : step_(step) {}  // between two entries, in the keys' figures

  void set_step(u32 step) { step_ = step; }
  Words sample(const CompensationTable& table);  // positions are those in it from now on
  s32 position(s32 key) const;

 private:
  struct Point {
    s32 key, position;
  };
  void spread(std::span<const s32> keys);
  s32 key_at(s32 position) const;

  u32 step_;
  std::vector<Point> points_;  // none: positions are keys
};
