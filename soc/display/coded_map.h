// Decodes maps of numbers that the display pipe reads from memory. A map consists of runs of 128 samples, most of which
// are compressed, and of a table with the position of each run.
#pragma once
#include <span>
#include <vector>

#include "common/types.h"

namespace soc {

struct EncodedCorrectionMap {
  std::span<const std::byte> entries, data;
  u32 sample_bits;
};

// Returns the samples row by row.
std::vector<u32> decode_correction_map(const EncodedCorrectionMap& map, u32 width, u32 height);

}  // namespace soc
