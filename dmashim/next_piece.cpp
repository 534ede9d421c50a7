#include <algorithm>

#include "dmashim/dma_endpoint.h"

// A cache line that the stretch shares with somebody else's data gets a piece of its own.
Piece next_piece(u64 address, u32 left, u32 cache_line, Direction direction) {
  constexpr u32 page = 4096;
  const u32 into_line = address % cache_line;
  if (into_line || left < cache_line) return {std::min(left, cache_line - into_line), kPartialLines};
  const u32 length = std::min(left / cache_line * cache_line, page - static_cast<u32>(address % page));
  return {length, direction == kMemoryToDevice ? kTransmitLines : kReceiveLines};
}
