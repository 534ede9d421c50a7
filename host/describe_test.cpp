// needs: host/text.cpp
#include "host/describe.h"

#include <gtest/gtest.h>

namespace {
TEST(Describe, DescribesMessagesInPlainWords) {
  constexpr bool host = true, coprocessor = false;
  const struct {
    bool from_host;
    u32 endpoint;
    u64 word;
    const char* meaning;
  } cases[] = {
      {coprocessor, 0, 0x0010'0000'000C'000C, "hello, versions 12 to 12"},
      {host, 0, 0x0020'0001'000C'000C, "version 12 accepted, options 0x1"},
      {coprocessor, 0, 0x0080'0000'0000'001F, "has endpoints 0 1 2 3 4, more follow"},
      {host, 0, 0x0088'0001'0080'0001, "start endpoints 32 55"},
      {host, 0, 0x0088'0000'0000'0000, "start endpoints none"},
      {coprocessor, 0, 0x0070'0000'0000'0020, "power state: on"},
      {host, 0, 0x00B0'0000'0000'0201, "host power state: sleep, crash log reachable"},
      {coprocessor, 0, 0x00B0'0000'0000'0020, "host power state noted: on"},
      {host, 0, 0x0060'0000'0000'0001, "wanted power state: sleep"},
      {host, 0, 0x0060'0000'0000'0077, "wanted power state: unknown"},
      {host, 0, 0x00A0'0000'0000'0000, "power hold taken"},
      {host, 0, 0x0050'0020'0000'0001, "stop endpoint 32"},
      {host, 0, 0x00F0'0000'0000'0000, "0xf0000000000000"},
      {coprocessor, 1, 0x0011'0008'0012'3000, "crash-log memory, 64 KB at 0x800123000"},
      {host, 1, 64, "write a crash log and go on"},
      {coprocessor, 2, 0x0080'0000'8000'003F, "63 entries with 128 characters"},
      {coprocessor, 2, 0x0010'3000'0000'0000, "asks for log memory of 12 KB"},
      {coprocessor, 2, 0x0050'0000'0000'0007, "entry 7"},
      {host, 2, 0x0050'0000'0000'0007, "has read entry 7"},
      {host, 3, 0x0001'0009'0000'0000, "event memory at 0x900000000"},
      {coprocessor, 3, 0x0004'0000'0000'0011, "events up to 17"},
      {coprocessor, 4, 0x0014'0000'0000'0000, "asks for report memory of 256 KB"},
      {coprocessor, 4, 0x0080'0000'0000'0000, "channel added"},
      {host, 4, 0x0080'0000'0000'0000, "channel seen"},
      {coprocessor, 55, 0x57'0100, "0x570100"},
  };
  for (const auto& [from_host, endpoint, word, meaning] : cases)
    EXPECT_EQ(host::describe(from_host, endpoint, word), meaning) << std::hex << word;
  EXPECT_EQ(host::to_text({1'500'000, false, 55, 1}), "0.001500 <- endpoint 55   0x1");
}
}  // namespace
