#include "neural/engine/programs/building/scratch.h"

#include "kernel/memory/page.h"
#include "neural/framework/objects/logger.h"

u64 ScratchAllocator::allocate(u64 size, u32 alignment, u32 boundary) {
  constexpr u64 kEnd = u64{1} << 32;
  ZQM_ASSERT_TEXT(alignment < 32, "alignInBits < 32");
  ZQM_ASSERT_TEXT(boundary < 32, "boundaryInBits < 32");
  ZQM_ASSERT_TEXT(size, "needSize");
  ZQM_ASSERT_TEXT(cursor < kEnd, "bufAddr == (bufAddr & 0xFFFFFFFF)");
  u64 start = round_up(cursor, u64{1} << alignment);
  if (start >> boundary != (start + size - 1) >> boundary) start = round_up(start, u64{1} << boundary);
  const u64 gap = start - cursor;
  if (gap >= remaining || size > remaining - gap) return 0;
  ZQM_ASSERT_TEXT(start < kEnd - size, "bufAddr < (0x100000000ull - needSize)");
  cursor = start + size;
  remaining -= gap + size;
  return start;
}
