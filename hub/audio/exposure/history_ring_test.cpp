#include "hub/audio/exposure/history_ring.h"

#include <gtest/gtest.h>

#include <array>
#include <string>
#include <string_view>

namespace {
using enum HistoryRing::Status;

struct MicrophoneHistory : testing::Test {
  HistoryRing::Status write(std::string_view text) {
    return ring.WriteObjects(std::as_bytes(std::span(text)));
  }
  std::string read(u64 size, HistoryRing::Status expected = ok) {
    std::string text(size, '-');
    EXPECT_EQ(ring.ReadObjects(reader, std::as_writable_bytes(std::span(text))), expected) << text;
    return text;
  }
  u32 available(HistoryRing::Status expected = ok) {
    u32 size = 0;
    EXPECT_EQ(ring.GetAvailable(reader, size), expected);
    return size;
  }

  std::array<std::byte, 8> storage{};
  HistoryRing ring{storage};
  HistoryRing::Reader reader;
};

TEST_F(MicrophoneHistory, KeepsTheLastBytes) {
  ring.InitReader(reader);
  EXPECT_EQ(write("abcde"), ok);
  EXPECT_EQ(read(3), "abc");
  EXPECT_EQ(write("fghi"), ok);
  EXPECT_EQ(available(), 6u);
  EXPECT_EQ(read(7, too_little_data), "defghi-");
  EXPECT_EQ(write("123456789"), ok);
  EXPECT_EQ(available(overwritten), 8u);
  EXPECT_EQ(read(4, overwritten), "2345");
  EXPECT_EQ(read(4), "6789");
}

TEST_F(MicrophoneHistory, ReaderRewindsAtMostToTheOldestByte) {
  EXPECT_EQ(available(new_generation), 0u);
  EXPECT_EQ(write("abc"), ok);
  EXPECT_EQ(ring.RewindReader(reader, 2), ok);
  EXPECT_EQ(read(2), "bc");
  EXPECT_EQ(ring.RewindReader(reader, 4), truncated);
  EXPECT_EQ(read(3), "abc");
  ring.Reset();
  EXPECT_EQ(read(1, new_generation), "-");
  EXPECT_EQ(ring.GetStored(), 0u);
  EXPECT_EQ(HistoryRing({}).WriteObjects(storage), no_storage);
  EXPECT_EQ(ring.WriteObjects({}), no_buffer);
}
}  // namespace
