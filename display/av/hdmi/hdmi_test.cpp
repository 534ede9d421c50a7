/*
 * Tests the error monitor of HDMI links and the info frame for HDR metadata. The monitor tests run
 * on a simulated clock: the fixture is the owner of the monitor, records when the next check is
 * due and counts the restarts. The HDR test calls the conversion directly with small dictionaries.
 */
#include <gtest/gtest.h>

#include "common/durations.h"
#include "display/av/hdmi/error_monitor.h"
#include "display/av/hdmi/hdr_metadata.h"

namespace {
struct ErrorMonitor : testing::Test, HDMIErrorMonitor::Owner {
  bool handleHDMICharacterErrorDetectionReset() override { return true; }
  void schedule_error_check(u64 microseconds) override { next_check = now + microseconds; }
  void recover_from_errors() override { ++recoveries; }

  AVLogSettings log;
  HDMIErrorMonitor monitor{*this, log};
  u64 now = 5 * kSecond, next_check = 0;
  u32 recoveries = 0;

  // Runs one whole measurement. The first call resets the counts and sets `next_check`, the errors
  // arrive `age` before that time, and the second call evaluates them. The reset keeps the cases
  // independent of each other.
  void measure(const HDMIErrorMonitor::Counts& counts, u64 age) {
    monitor.set_state(HDMIErrorMonitor::State::waiting);
    monitor.hdmiLinkStatusErrorMonitorOccurred(now);
    monitor.hdmiCharacterErrorDetectionUpdate(counts, next_check - age);
    now = next_check;
    monitor.hdmiLinkStatusErrorMonitorOccurred(now);
  }
};

TEST_F(ErrorMonitor, RestartsLinksWithTooManyErrors) {
  // The limit applies to the rounded rate: 28 errors in 2.75 s count as 10 per second and pass,
  // while 31 count as 11. The 99 errors of the last case are ignored, because they ended a second
  // before the check.
  const struct {
    HDMIErrorMonitor::Counts counts;
    u64 age;  // time since the last error
    u32 recoveries;
  } cases[] = {{{}, 0, 0},
               {{28, 28, 28}, 0, 0},  // 28 errors in 2.75 s: each channel may have 10 per second
               {{31, 99, 0}, 0, 1},
               {{99, 99, 99}, kSecond, 0}};
  for (const auto& each : cases) {
    recoveries = 0;
    measure(each.counts, each.age);
    EXPECT_EQ(recoveries, each.recoveries);
    EXPECT_STREQ(monitor.state_name(), each.recoveries ? "Recovery" : "Monitoring");
  }
}

TEST_F(ErrorMonitor, ReportsTheLinkQualityOfEachMeasuringWindow) {
  EXPECT_EQ(monitor.getLinkQuality(now), HDMIErrorMonitor::kNoWindow);
  // A window that starts in the future doesn't count as running yet.
  monitor.startLinkQualityWindow(now + 1);
  EXPECT_EQ(monitor.getLinkQuality(now), HDMIErrorMonitor::kNoWindow);
  for (const auto& [count, quality] : {std::pair{0u, 100}, {5u, 75}, {11u, 50}, {0u, 100}}) {
    monitor.startLinkQualityWindow(now);
    now += kSecond;
    monitor.hdmiCharacterErrorDetectionUpdate({0, count, 0}, now);
    EXPECT_EQ(monitor.getLinkQuality(now), quality) << count;
  }
  monitor.hdmiCharacterErrorDetectionUpdate({~0u, 1, 0}, now);
  // Without saturation, the sum would wrap around to 0xFFFFFFFE.
  monitor.hdmiCharacterErrorDetectionUpdate({~0u, 0, 0}, now);
  EXPECT_EQ(monitor.counts()[0], ~0u);
}

TEST(HdrMetadata, IsSentOnlyOverLinksWithHdr) {
  const auto metadata = [](const char* type, u32 size) {
    const std::vector<std::byte> bytes(size);
    const auto dictionary = ZLKDictionary::create();
    // A null type leaves out the key, which must be refused as a bad argument.
    if (type) dictionary->setObject("Type", ZLKString::withCString(type));
    dictionary->setObject("Data", ZLKData::withBytes(bytes));
    return dictionary;
  };
  constexpr u32 kDolby = 12;
  const struct {
    Ref<ZLKDictionary> metadata;
    ColourRecord colour;
    IoStatus status;
  } cases[] = {
      {metadata("CEA-861:Type1", 24), {.transfer_function = 2}, IoStatus::ok},
      {metadata("CEA-861:Type1", 24), {}, IoStatus::bad_argument},
      {metadata("CEA-861:Type1", 24), {.encoding = kDolby, .transfer_function = 2}, IoStatus::bad_argument},
      {metadata("CEA-861:Type1", 23), {.transfer_function = 2}, IoStatus::bad_argument},
      {metadata("CEA-861:Type2", 24), {.transfer_function = 2}, IoStatus::unsupported},
      {metadata(nullptr, 24), {.transfer_function = 2}, IoStatus::bad_argument}};
  for (const auto& each : cases) {
    InfoFrame frame{};
    EXPECT_EQ(make_hdr_metadata_frame(*each.metadata, {.colour = each.colour}, frame), each.status);
    if (each.status == IoStatus::ok) {
      // The metadata is all zero, so the sum is 0x87 + 1 + 26 + 2 = 0xA4, and 0x100 - 0xA4 = 0x5C.
      EXPECT_EQ(frame.checksum, 0x5C);
      EXPECT_EQ(frame.payload[0], 2);
    }
  }
}
}  // namespace
