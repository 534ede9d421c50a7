#include "host/syslog.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "host/fake_coprocessor.h"

namespace {
using Words = std::vector<u64>;

struct Syslog : testing::Test {
  host::FakeCoprocessor coprocessor;
  host::Syslog syslog{coprocessor.mailbox[2], coprocessor.core, coprocessor.memory};
  Words send_word(u64 word) { return coprocessor.send_word(2, word); }

  void write(u32 slot, u32 level, const char* source, const char* text) {
    std::byte* const entry = &syslog.ring().bytes[slot * (32 + syslog.text_size())];
    std::memcpy(entry, &level, 4);
    std::strcpy(reinterpret_cast<char*>(entry) + 8, source);
    std::memcpy(entry + 32, text, std::min<std::size_t>(std::strlen(text) + 1, syslog.text_size()));
  }
};

TEST_F(Syslog, ReadsAndFreesEntries) {
  send_word(0x0080'0000'8000'003F);
  const Words answer = send_word(0x0010'3000'0000'0000);
  EXPECT_EQ(answer, Words{0x0010'3000'0000'0000 | syslog.ring().address});

  write(62, 0x16, "main.cpp:12", "ready");
  write(0, 0x8000'0003, "a_file_with_a_long_.cpp", std::string(200, 'x').c_str());
  EXPECT_EQ(send_word(0x0050'0000'0000'003E), Words{0x0050'0000'0000'003E});
  syslog.acknowledges = false;
  EXPECT_EQ(send_word(0x0050'0000'0000'0000), Words{});
  EXPECT_EQ(syslog.unacknowledged, std::vector<u32>{0});
  syslog.acknowledge(0);
  EXPECT_EQ(coprocessor.received_words(2), Words{0x0050'0000'0000'0000});

  ASSERT_EQ(syslog.lines.size(), 2u);
  EXPECT_TRUE(syslog.has_line("ready"));
  auto& [time, level, source, text] = syslog.lines[0];
  time = 1'234'567'000;
  EXPECT_EQ(to_text(syslog.lines[0]), "1.234567 info     main.cpp:12              ready");
  EXPECT_EQ(syslog.lines[1].text, std::string(128, 'x'));
  EXPECT_TRUE(syslog.lines[1].level.truncated);
}

// An entry only contains the last 23 characters of its source.
TEST_F(Syslog, CompletesThePathsOfLongSources) {
  syslog.find_path = [](const std::string& end) { return "kernel/" + end; };
  send_word(0x0080'0000'8000'003F);
  send_word(0x0010'3000'0000'0000);
  write(0, 0x16, "host/message_list.cpp:7", "");
  write(1, 0x16, "main.cpp:7", "");
  for (const u64 slot : {0, 1}) send_word(0x0050'0000'0000'0000 | slot);
  ASSERT_EQ(syslog.lines.size(), 2u);
  EXPECT_EQ(syslog.lines[0].source, "kernel/host/message_list.cpp:7");
  EXPECT_EQ(syslog.lines[1].source, "main.cpp:7");
}

TEST_F(Syslog, ReadsEntriesFromARingProvidedByTheCoprocessor) {
  const auto own = coprocessor.memory.allocate(4096);
  send_word(0x0080'0000'5000'0008);
  EXPECT_EQ(send_word(0x0010'1000'0000'0000 | own.address), Words{});
  write(7, 0x16, "x.cpp:1", "here");
  EXPECT_EQ(send_word(0x0050'0000'0000'0007), Words{0x0050'0000'0000'0007});
  EXPECT_TRUE(syslog.has_line("here"));
}

// The coprocessor announces an entry before the ring exists, an entry outside the ring, and a ring geometry that would
// place entries far behind the ring's end.
TEST_F(Syslog, AddsAnErrorLineForInvalidCoprocessorMessages) {
  send_word(0x0050'0000'0000'0000);
  send_word(0x0080'0000'8000'003F);
  send_word(0x0010'3000'0000'0000);
  send_word(0x0050'0000'0000'003F);
  send_word(0x0080'FFFF'FFFF'FFFF);
  send_word(0x0050'0000'00FF'FFFE);
  send_word(0x0030'0000'0000'0000);
  ASSERT_EQ(syslog.lines.size(), 4u);
  for (const auto& line : syslog.lines) EXPECT_EQ(line.source, "(host)") << line.text;
}
}  // namespace
