#include <algorithm>

#include "sense/optical/algorithm.h"

namespace {
float light_of_sample_value(s32 value, u8 gain) {
  return gain ? static_cast<float>(value) * kLightPerAdcCount / gain : 0;
}
}  // namespace

// Samples usually have the same position in consecutive frames, so the latest position is cached.
const OpticalSample* optical_slot_find(const AlgorithmInput& input, u16 code) {
  static u8 cached_positions[256];
  u8& position = cached_positions[code % std::size(cached_positions)];
  if (position < input.codes.size() && input.codes[position] == code) return &input.samples[position];
  const auto found = std::ranges::find(input.codes, code);
  if (found == input.codes.end()) return nullptr;
  position = static_cast<u8>(found - input.codes.begin());
  return &input.samples[position];
}

u16 optical_slot_value(const AlgorithmInput& input, u16 code) {
  const OpticalSample* const sample = optical_slot_find(input, code);
  return sample ? sample->rate : 0;
}

SampleValues optical_slot_timing(const AlgorithmInput& input, u16 code) {
  const OpticalSample* const sample = optical_slot_find(input, code);
  if (!sample) return {0, 0, kSampleMissing, 0};
  return {light_of_sample_value(lit_value(*sample), sample->gain),
          light_of_sample_value(dark_value(*sample), sample->gain), sample->flags, sample->current};
}
