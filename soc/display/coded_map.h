// Maps of figures in memory as the display's units read them: runs of 128 samples, most of them coded, and a table that tells
// where each begins.
#pragma once
#include <span>
#include <vector>

#include "common/types.h"

namespace soc {

struct CodedMap {
  std::span<const std::byte> entries, data;
  u32 sample_bits;
};

std::vector<u32> read_coded_map(const CodedMap& map, u32 width, u32 height);  // row by row

}  // namespace soc
