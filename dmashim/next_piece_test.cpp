#include <gtest/gtest.h>

#include <vector>

#include "dmashim/page.h"

namespace {
struct Cut {
  u32 length, attribute;
  bool operator==(const Cut&) const = default;
};

// Cuts a range of memory into pieces with next_mapped_piece().
std::vector<Cut> cut(u64 address, u32 length, TransferDirection direction) {
  std::vector<Cut> pieces;
  while (length) {
    const MappedPiece piece = next_mapped_piece(address, length, 64, direction);
    EXPECT_EQ(address / 4096, (address + piece.length - 1) / 4096);
    pieces.push_back({piece.length, piece.attribute});
    address += piece.length;
    length -= piece.length;
  }
  return pieces;
}

TEST(NextPiece, SeparatesPartialFromWholeCacheLines) {
  using Cuts = std::vector<Cut>;
  EXPECT_EQ(cut(0x1000 - 8, 8, kMemoryToDevice), (Cuts{{8, kPartialCacheLineMapping}}));
  EXPECT_EQ(cut(0x1038, 8 + 0xFC0 + 64 + 5, kMemoryToDevice), (Cuts{{8, kPartialCacheLineMapping},
                                                                    {0xFC0, kTransmitMappingFlags},
                                                                    {64, kTransmitMappingFlags},
                                                                    {5, kPartialCacheLineMapping}}));
  EXPECT_EQ(cut(0x2000, 8192, kDeviceToMemory),
            (Cuts{{4096, kReceiveMappingFlags}, {4096, kReceiveMappingFlags}}));
  EXPECT_EQ(cut(0x2010, 3, kDeviceToMemory), (Cuts{{3, kPartialCacheLineMapping}}));
}
}  // namespace
