#include "host/hub/packed_log.h"

#include <gtest/gtest.h>

#include "common/bytes.h"

namespace {
template <typename T>
std::string format_number(const char* format, T value) {
  const struct [[gnu::packed]] {
    u8 flags = 0, items = 1;
    LogItem kind = kLogScalar;
    u8 size = sizeof(T);
    T value;
  } record{.value = value};
  return host::format_record(format, bytes_of(record));
}

TEST(PackedLog, ShowsTheSignOfNumbersOfBothSizes) {
  EXPECT_EQ(format_number("%d", ~0u), "-1");
  EXPECT_EQ(format_number("%u", ~0u), "4294967295");
  EXPECT_EQ(format_number("%lld", ~u64{0}), "-1");
  EXPECT_EQ(format_number("%lld", u64{~0u}), "4294967295");
}
}  // namespace
