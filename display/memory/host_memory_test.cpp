#include "display/memory/host_memory.h"

#include <gtest/gtest.h>

#include <vector>

#include "display/native/host.h"
#include "display/protocol/driver_calls.h"

namespace {
TEST(HostMemory, IsReadInPieces) {
  constexpr u64 kAddress = 0x1'2345'6789;
  const struct {
    u32 length;
    u64 unreadable;  // offset of the first byte that can't be read
    std::vector<u32> pieces;
    u16 result;
  } cases[] = {{10, ~u64{0}, {10}, 1},
               {4096, ~u64{0}, {4096, 0}, 1},
               {9000, ~u64{0}, {4096, 4096, 808}, 1},
               {9000, 4096, {4096, 4096}, 0}};
  for (const auto& [length, unreadable, pieces, result] : cases) {
    std::vector<u32> asked;
    NativeHost host;
    host.answer(driver_calls::read_memory, [&](u64 address, u32 size, HostMemoryChunk& piece) {
      asked.push_back(size);
      for (u32 i = 0; i < size; ++i) piece[i] = static_cast<u8>((address - kAddress + i) / 100);
      return static_cast<u16>(address - kAddress != unreadable);
    });
    std::vector<u8> bytes(length);
    EXPECT_EQ(read_host_memory(bytes.data(), kAddress, length), result) << length;
    EXPECT_EQ(asked, pieces);
    for (u32 i = 0; result && i < length; ++i) ASSERT_EQ(bytes[i], i / 100) << i;
  }
}
}  // namespace
