// needs: images/sensefw_wx74 images/sensefw_wx76
// The second generation's kelsund chip, which the firmware reaches through the second sensing coprocessor.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "host/sense/machine.h"

namespace {
using Bytes = host::SensingHost::Bytes;
constexpr u8 kMode = 0x00, kManual = 0x30, kErrors = 0x4D, kEntries = 0x41, kRaw = 0x32;
enum Mode : u8 { kOff, kStream = 2 };

struct StreamedKelsundTest : testing::Test {
  void boot() {
    machine.session.boot();
    ASSERT_TRUE(machine.session.run_until([&] { return host.devices.contains(kKelsund); }));
    EXPECT_EQ(host.trigger(kKelsund), IoStatus::ok);
    machine.session.run_for(100 * soc::kMillisecond);
    host.reports.clear();
  }
  IoStatus set_mode(u8 mode) { return host.set(kKelsund, kMode, {mode}).status; }
  void run() { machine.session.run_for(200 * soc::kMillisecond); }
  std::vector<Bytes> sent(u8 id) {
    std::vector<Bytes> found;
    for (const host::SensingReport& report : host.reports)
      if (report.interface == kKelsund && report.bytes[0] == id) found.push_back(report.bytes);
    host.reports.clear();
    return found;
  }
  u32 errors(u32 which) {
    u32 count;
    std::memcpy(&count, &host.get(kKelsund, kErrors).data[4 * which], sizeof count);
    return count;
  }
  template <typename T>
  static T at(const Bytes& report, std::size_t offset) {
    T value;
    std::memcpy(&value, &report.at(offset), sizeof value);
    return value;
  }

  host::SensingMachine machine{"sensefw_wx74"};
  host::SensingHost& host = machine.host;
};
constexpr std::size_t kFlags = 23 + 4, kDetail = 23 + 8, kLevel = 23 + 12, kEntrySize = 18;

TEST_F(StreamedKelsundTest, StreamsUntilItIsStopped) {
  boot();
  EXPECT_FALSE(machine.second_coprocessor.is_up()) << "nobody needs it";
  EXPECT_EQ(set_mode(1), IoStatus::unsupported);
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_TRUE(machine.second_coprocessor.is_up());
  EXPECT_EQ(set_mode(kOff), IoStatus::ok);
  run();
  EXPECT_FALSE(machine.second_coprocessor.is_up());
  const auto reports = sent(kEntries);
  ASSERT_GE(reports.size(), 4u);
  for (u32 i = 0; i < reports.size(); ++i) {
    EXPECT_EQ(reports[i].size(), 311u);
    EXPECT_EQ(at<u16>(reports[i], 1), i);
    EXPECT_EQ(reports[i][4], 16);
    EXPECT_EQ(at<u32>(reports[i], 17), 0x200'0000u) << "the scale";
    if (i) {
      EXPECT_EQ(at<u64>(reports[i], 9) - at<u64>(reports[i - 1], 9), 1024u) << "a second has 32 reports";
    }
  }
  EXPECT_EQ(at<u32>(reports[0], kFlags) & 0x18, 0x8u) << "the first entry";
  EXPECT_EQ(at<u32>(reports.back(), kFlags + 15 * kEntrySize) & 0x18, 0x10u) << "the last one";
  EXPECT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_GE(sent(kEntries).size(), 4u) << "it can be started again";
}

TEST_F(StreamedKelsundTest, MarksWhatIsSpecial) {
  boot();
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  EXPECT_EQ(host.set(kKelsund, 0x01, {1, 0, 31, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, 0x01, {0, 0, 3, 0}).status, IoStatus::bad_argument);
  sent(kEntries);
  machine.kelsund.level = [i = 0]() mutable { return static_cast<s16>(++i % 2 ? 439 : 440); };
  machine.session.run_for(70 * soc::kMillisecond);
  const auto reports = sent(kEntries);
  ASSERT_FALSE(reports.empty());
  u32 in_window = 0;
  for (const Bytes& report : reports)
    for (u32 i = 0; i < 16; ++i) in_window += at<u32>(report, kFlags + i * kEntrySize) >> 9 & 1;
  EXPECT_NEAR(in_window, 31 * 16 / 64, 1);
  for (u32 i = 0; i < 16; ++i) {
    const bool is_out = at<s16>(reports.back(), kLevel + i * kEntrySize) == 440;
    EXPECT_EQ(at<u32>(reports.back(), kDetail + i * kEntrySize) >> 2 & 1, is_out) << i;
  }
}

TEST_F(StreamedKelsundTest, GoesOnAfterAFault) {
  constexpr u16 kError12 = 1 << 12;
  boot();
  ASSERT_EQ(set_mode(kStream), IoStatus::ok);
  run();
  const struct {
    const char* name;
    std::function<void()> happens;
    u32 error;
  } cases[] = {
      {"a bad status", [&] { machine.kelsund.faults = kError12; }, 4},
      {"a wrong checksum", [&] { machine.kelsund.wrong_answers = 1; }, 10},
      {"power lost",
       [&] {
         machine.kelsund.set_power(false);
         machine.kelsund.set_power(true);
       },
       12},
      {"silence",
       [&] {
         machine.kelsund.is_silent = true;
         machine.session.run_for(3 * soc::kSecond);
         machine.kelsund.is_silent = false;
       },
       0},
  };
  for (const auto& [name, happens, error] : cases) {
    SCOPED_TRACE(name);
    const u32 before = errors(error);
    happens();
    machine.session.run_for(soc::kSecond);
    EXPECT_GT(errors(error), before);
    sent(kEntries);
    run();
    EXPECT_GE(sent(kEntries).size(), 5u) << "it streams again";
  }
}

TEST_F(StreamedKelsundTest, LetsTheHostDriveTheChip) {
  boot();
  EXPECT_EQ(host.set(kKelsund, 0x40, {0x80, 1, 0, 5, 0}).status, IoStatus::not_permitted);
  ASSERT_EQ(host.set(kKelsund, kManual, {1}).status, IoStatus::ok);
  Bytes registers{0x00, 40, 0};
  for (u8 i = 0; i < 80; ++i) registers.push_back(i);
  registers[0] = 0x50;
  EXPECT_EQ(host.set(kKelsund, 0x40, registers).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, 0x41, {0x50, 40, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kKelsund, 0x41).data, Bytes(registers.begin() + 3, registers.end()));
  EXPECT_EQ(host.set(kKelsund, 0x41, {250, 10, 0}).status, IoStatus::error);
  EXPECT_EQ(host.set(kKelsund, 0x3C, {1}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kKelsund, 0x34, {1}).status, IoStatus::ok);
  run();
  const auto raw = sent(kRaw);
  ASSERT_GE(raw.size(), 5u);
  EXPECT_EQ(raw[0].size(), 142u);
  EXPECT_EQ(host.set(kKelsund, 0x4A, {0, 1, 1}).status, IoStatus::error) << "this line has no driver";
  EXPECT_EQ(host.set(kKelsund, 0x4A, {1, 1, 1}).status, IoStatus::ok);
  EXPECT_TRUE(machine.pins.level(41));
}

TEST(KelsundOfTheThirdModel, DrivesAllLines) {
  host::SensingMachine machine("sensefw_wx76");
  machine.session.boot();
  ASSERT_TRUE(machine.session.run_until([&] { return machine.host.devices.contains(kKelsund); }));
  EXPECT_EQ(machine.host.set(kKelsund, 0x4A, {0, 1, 1}).status, IoStatus::ok);
  EXPECT_TRUE(machine.pins.level(113));
}
}  // namespace
