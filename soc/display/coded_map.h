// Decodes maps of numbers in memory like the display's units: runs of 128 samples, most of them compressed, and a table
// with the position of each run.
#pragma once
#include <span>
#include <vector>

#include "common/types.h"

namespace soc {

struct CodedMap {
  std::span<const std::byte> entries, data;
  u32 sample_bits;
};

// Returns the samples row by row.
std::vector<u32> read_coded_map(const CodedMap& map, u32 width, u32 height);

}  // namespace soc
