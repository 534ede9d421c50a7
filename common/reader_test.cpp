#include "common/reader.h"

#include <gtest/gtest.h>

#include <array>

TEST(Reader, ReadsRecordsInOrderAndZerosPastTheEnd) {
  const std::array<u8, 7> bytes{1, 2, 0, 3, 4, 5, 6};
  Reader reader(std::as_bytes(std::span(bytes)));
  EXPECT_EQ(reader.read<u8>(), 1);
  EXPECT_EQ(reader.read<u16>(), 2);
  EXPECT_EQ(reader.remaining(), 4u);

  EXPECT_EQ(reader.read<u64>(), 0u);
  EXPECT_TRUE(reader.failed());
  EXPECT_EQ(reader.read<u8>(), 0) << "what follows a missing record has no meaning";
  EXPECT_TRUE(reader.read_bytes(1).empty());
}
