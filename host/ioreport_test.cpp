// needs: host/text.cpp
#include "host/ioreport.h"

#include <gtest/gtest.h>

#include <cstring>

#include "host/damage.h"

namespace {
class Report {
 public:
  Report() { add(IoReportHeader{.magic = 0x494F5262, .channel_count = 0, .time = 5}); }

  template <typename... Value>
  void add_channel(const char* id, u32 kind, const char* name, const char* group, u64 unit, u32 count,
                   Value... values) {
    IoReportChannel channel{.id = pack_name(id), .kind = kind, .category = 2, .unit = unit, .count = count};
    std::strncpy(channel.name, name, sizeof channel.name);
    std::strncpy(channel.group, group, sizeof channel.group);
    add(channel);
    (add(values), ...);
    ++reinterpret_cast<IoReportHeader&>(bytes[0]).channel_count;
  }

  std::vector<std::byte> bytes;

 private:
  template <typename T>
  void add(const T& value) {
    const auto* start = reinterpret_cast<const std::byte*>(&value);
    bytes.insert(bytes.end(), start, start + sizeof value);
  }
};

Report sample() {
  Report report;
  report.add_channel("KQSlpCnt", kIoReportSimple, "Sleep count", "Power", kUnitCount, 1, u64{7});
  report.add_channel("KQOnOfft", kIoReportState, "Power state", "Power", kUnitMicroseconds, 2,
                     IoReportState{1'000'100, 2, pack_name("OFF")}, IoReportState{900, 3, pack_name("ON")});
  report.add_channel("KQSTKU", kIoReportArray, "A name of sixteen or more", "Used stack", kUnitBytes, 3,
                     IoReportElement{640, pack_name("main")}, IoReportElement{0, 0},
                     IoReportElement{720, pack_name("IRQ")});
  return report;
}

TEST(IoReports, ReadsAllKindsOfChannels) {
  const auto channels = host::read_report(sample().bytes);
  ASSERT_EQ(channels.size(), 3u);
  EXPECT_EQ(channels[0].id, "KQSlpCnt");
  EXPECT_EQ(channels[0].elements.at(0).value, 7u);
  EXPECT_EQ(channels[1].elements.at(1).name, "ON");
  EXPECT_EQ(channels[1].elements.at(1).second, 3u);
  EXPECT_EQ(channels[2].name, "A name of sixtee");
  EXPECT_EQ(to_text(channels), R"(  Power: Sleep count                  7
  Power: Power state
                                OFF   1.000100 s  2 times
                                ON    0.000900 s  3 times
  Used stack: A name of sixtee
                                main  640 bytes
                                IRQ   720 bytes
)");
}

TEST(IoReports, TextShowsNoUnitForAChannelWithoutUnit) {
  Report report;
  report.add_channel("PBTf", kIoReportSimple, "State", "Link", kUnitNone, 1, u64{3});
  EXPECT_EQ(to_text(host::read_report(report.bytes)), "  Link: State    3\n");
}

TEST(IoReports, ReadingADamagedReportStaysInsideTheBuffer) {
  auto report = sample();
  const auto find = [&](u64 id) {
    return std::search(report.bytes.begin(), report.bytes.end(), reinterpret_cast<std::byte*>(&id),
                       reinterpret_cast<std::byte*>(&id + 1)) -
           report.bytes.begin();
  };
  const u32 endless = ~0u;
  std::memcpy(&report.bytes[find(pack_name("KQOnOfft")) + offsetof(IoReportChannel, count)], &endless, 4);
  EXPECT_EQ(host::read_report(report.bytes).size(), 1u);

  std::size_t channels = 0;
  host::test_with_damaged_data(sample().bytes, [&](std::span<const std::byte> bad) {
    const auto read = host::read_report(bad);
    channels += read.size();
    to_text(read);
  });
  EXPECT_GT(channels, 1000u);
}
}  // namespace
