// A microphone's way into the chip: its clock, the interface that takes its bits, and the decimator that makes samples of
// them, which go to a DMA shim.
#pragma once
#include <array>

#include "hub/audio/drivers/clocks.h"

struct [[gnu::packed]] DecimatorFilter {
  std::array<u8, 3> ratios;  // of its stages
  std::array<u8, 3> lengths;
  u8 sample_bits;
  u8 burst;  // samples that the interface hands on at once: 1, 2 or 4
  u32 coefficient_count;
  std::array<s32, 126> coefficients;  // stage by stage

  constexpr u32 ratio() const { return ratios[0] * ratios[1] * ratios[2]; }
};

namespace pdm_stream {
IoStatus configClk(Block source, u32 frequency);
IoStatus enableClk(bool on);
IoStatus configData(const DecimatorFilter& filter);
IoStatus enableData(bool on);
}  // namespace pdm_stream
