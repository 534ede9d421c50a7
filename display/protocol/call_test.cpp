#include "display/protocol/call.h"

#include <gtest/gtest.h>

#include <vector>

#include "display/protocol/driver_calls.h"
#include "display/protocol/host_calls.h"

namespace {
using Bytes = std::vector<u8>;

struct [[gnu::packed]] Record {
  u8 first;
  u16 second;
};
constexpr Call<'A000', u16(u8 value, u32* both, const Record* record, bool flag, Out<u8> answer)> kEverything;
constexpr Call<'D000', bool(u8 value)> kPadded;

TEST(Call, PacksRecordsWithoutGaps) {
  Bytes sent;
  // The new values of `both` and `out`, followed by the result.
  const Bytes answer{0x11, 0x12, 0x13, 0x14, 0x21, 0x31, 0x32};
  const auto transmit = [&](std::span<const u8> input, std::span<u8> output) {
    sent.assign(input.begin(), input.end());
    ASSERT_EQ(output.size(), answer.size());
    std::ranges::copy(answer, output.begin());
  };
  u32 both = 0x0504'0302;
  const Record record{6, 0x0807};
  u8 out = 99;
  EXPECT_EQ(kEverything.invoke(transmit, 1, &both, &record, true, {&out}), 0x3231);
  EXPECT_EQ(sent, (Bytes{1, 2, 3, 4, 5, 6, 7, 8, 1, 0, 0, 0}));
  EXPECT_EQ(both, 0x1413'1211u);
  EXPECT_EQ(out, 0x21);

  EXPECT_EQ(kEverything.invoke(transmit, 1, nullptr, nullptr, false, {}), 0x3231);
  EXPECT_EQ(sent, (Bytes{1, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1}));
}

TEST(Call, ReadsArgumentsFromTheRecords) {
  const auto operation = [](u8 value, u32* both, const Record* record, bool flag, Out<u8> answer) -> u16 {
    if (both) *both += value;
    if (answer.to) *answer.to = flag ? 7 : 8;
    return record ? record->second : 0xFFFF;
  };
  Bytes output(7, 0xEE);
  EXPECT_TRUE(kEverything.serve(Bytes{1, 2, 3, 4, 5, 6, 7, 8, 2, 0, 0, 0}, output, operation));
  EXPECT_EQ(output, (Bytes{3, 3, 4, 5, 7, 7, 8}));

  output.assign(7, 0xEE);  // bytes for outputs to which the caller has passed a null pointer stay unchanged
  EXPECT_TRUE(kEverything.serve(Bytes{1, 2, 3, 4, 5, 6, 7, 8, 2, 1, 1, 1}, output, operation));
  EXPECT_EQ(output, (Bytes{0xEE, 0xEE, 0xEE, 0xEE, 0xEE, 0xFF, 0xFF}));

  EXPECT_FALSE(kEverything.serve(Bytes(11), output, operation));
  EXPECT_FALSE(kEverything.serve(Bytes(12), std::span(output).first(6), operation));
}

TEST(Call, RecordsOfCallsToTheHostArePaddedToWholeWords) {
  static_assert(kPadded.kInputSize == 4 && kPadded.kOutputSize == 4);
  Bytes output(4);
  EXPECT_TRUE(kPadded.serve(Bytes{5, 0, 0, 0}, output, [](u8 value) { return value == 5; }));
  EXPECT_EQ(output, (Bytes{1, 0, 0, 0}));
}

TEST(HostCalls, HaveTheRecordSizesThatTheHostExpects) {
  static_assert(host_calls::swap_submit_pyx.kInputSize == 2907 &&
                host_calls::swap_submit_pyx.kOutputSize == 5);
  static_assert(host_calls::swap_start.kInputSize == 22 && host_calls::swap_start.kOutputSize == 24);
  const auto has_sizes = [](auto call, std::size_t input, std::size_t output) {
    return call.kInputSize == input && call.kOutputSize == output;
  };
  using namespace driver_calls;
  EXPECT_TRUE(has_sizes(swap_done, 1692, 0));
  EXPECT_TRUE(has_sizes(swaps_done, 5896, 1024));
  EXPECT_TRUE(has_sizes(own_swap_done, 20, 0));
  EXPECT_TRUE(has_sizes(completion_value, 12, 0));
  EXPECT_TRUE(has_sizes(publish_two_flags, 4, 0));
  EXPECT_TRUE(has_sizes(allocate_buffer, 20, 28));
  EXPECT_TRUE(has_sizes(map_physical, 24, 20));
  EXPECT_TRUE(has_sizes(with_address_range, 32, 20));
}
}  // namespace
