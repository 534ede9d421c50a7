#include <algorithm>

#include "dmashim/page.h"

// A cache line that also contains data outside the range becomes a separate piece.
MappedPiece next_mapped_piece(u64 address, u32 remaining, u32 cache_line, TransferDirection direction) {
  const u32 into_page = address % kHostPageSize, into_line = into_page & (cache_line - 1);
  if (into_line || remaining < cache_line)
    return {std::min(remaining, cache_line - into_line), kPartialCacheLineMapping};
  return {std::min(remaining & -cache_line, kHostPageSize - into_page),
          direction == kMemoryToDevice ? kTransmitMappingFlags : kReceiveMappingFlags};
}
