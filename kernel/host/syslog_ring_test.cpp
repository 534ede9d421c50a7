#include "kernel/host/syslog_ring.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {
constexpr u32 kTextSize = 16, kSlots = 4;

struct RingTest : testing::Test {
  RingTest() : memory(kSlots * syslog_entry_size(kTextSize)) {
    ring.format(memory.data(), kSlots, kTextSize);
  }
  ~RingTest() { ring.invalidate(); }
  u32 write(const char* text, ...) {
    std::va_list arguments;
    va_start(arguments, text);
    const u32 slot = ring.reserve_slot().value();
    ring.write_slot(slot, {22, "a.cpp", 7, text, &arguments});
    va_end(arguments);
    return slot;
  }
  const char* text(u32 slot) const { return reinterpret_cast<const char*>(&ring[slot] + 1); }

  std::vector<u8> memory;
  SyslogRing ring;
};

TEST_F(RingTest, HoldsOneEntryLessThanItsSlots) {
  for (u32 slot = 0; slot < kSlots - 1; ++slot) {
    EXPECT_FALSE(ring.is_full());
    EXPECT_EQ(write("line %d", slot), slot);
  }
  EXPECT_TRUE(ring.is_full());
  EXPECT_STREQ(text(1), "line 1");
}

TEST_F(RingTest, AdvancesOverSlotsReleasedInAnyOrder) {
  for (int i = 0; i < 3; ++i) write("x");
  EXPECT_TRUE(ring.release(1));
  EXPECT_EQ(ring.read_index(), 0u);
  EXPECT_TRUE(ring.release(0));
  EXPECT_EQ(ring.read_index(), 2u);
  EXPECT_FALSE(ring.release(1));
  EXPECT_FALSE(ring.release(200));
  EXPECT_EQ(ring.read_index(), 2u);
  EXPECT_TRUE(ring.has_consumed(2));
  EXPECT_FALSE(ring.has_consumed(3));
  EXPECT_TRUE(ring.release(2));
  EXPECT_TRUE(ring.has_consumed(3));
}

TEST_F(RingTest, MarksTruncatedText) {
  EXPECT_FALSE(SyslogLevel{ring[write("%s", "fifteen letters")].level}.truncated);
  const u32 cut = write("%s", "sixteen letters!");
  EXPECT_TRUE(SyslogLevel{ring[cut].level}.truncated);
  EXPECT_STREQ(text(cut), "sixteen letters");
}

TEST(SyslogSource, KeepsTheEndOfLongNames) {
  const struct {
    std::string file;
    u32 line;
    const char* source;
  } cases[] = {
      {"thread.cpp", 120, "thread.cpp:120"},
      {"a_source_file_name_of_exactly_40_letters", 1234, "f_exactly_40_letters:1234"},
      {"", 1, ":1"},
  };
  for (const auto& [file, line, expected] : cases) {
    char source[24];
    write_syslog_source(source, file.c_str(), line);
    const std::string_view whole = expected;
    EXPECT_EQ(source, whole.substr(whole.size() > 23 ? whole.size() - 23 : 0));
  }
}
}  // namespace
