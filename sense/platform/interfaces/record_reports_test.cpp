#include "sense/platform/interfaces/record_reports.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

namespace {
using Bytes = std::vector<u8>;
std::vector<Bytes> sent;

u32 keep(const void* report, u32 length) {
  const u8* const bytes = static_cast<const u8*>(report);
  sent.emplace_back(bytes, bytes + length);
  return static_cast<u32>(sent.size());
}
}  // namespace

TEST(Records, AreSplitIfTheyAreTooLongForOneReport) {
  Bytes data(513);
  std::iota(data.begin(), data.end(), u8{1});
  u16 short_sequence = 7, fragment_sequence = 0x0102;
  const auto send = [&](std::size_t length) {
    return send_record({.type = 40, .time = 5, .tag = 9, .data = std::span(data).first(length)},
                       short_sequence, fragment_sequence, keep);
  };
  EXPECT_EQ(send(16), 1u);
  EXPECT_EQ(send(513), 3u);

  Bytes whole{0x91, 40, 0, 0, 0, 7, 0, 5, 0, 0, 0, 0, 0, 0, 0, 9, 16, 0};
  whole.insert(whole.end(), data.begin(), data.begin() + 16);
  EXPECT_EQ(sent[0], whole);
  Bytes first{0x90, 40, 0, 0, 0, 2, 1, 5, 0, 0, 0, 0, 0, 0, 0, 9, 1, 2, 0, 0, 0, 2};
  first.insert(first.end(), data.begin(), data.begin() + 512);
  EXPECT_EQ(sent[1], first);
  Bytes last{0x90, 40, 0, 0, 0, 3, 1, 5, 0, 0, 0, 0, 0, 0, 0, 9, 1, 2, 0, 2, 1, 0, data[512]};
  last.resize(534);
  EXPECT_EQ(sent[2], last);
}
