// needs: images/hubfw
// Profile records of the always-on image, as the host selects and reads them.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/framework/profile/protocol.h"
#include "hub/haptics/protocol.h"

namespace {
struct Booted : host::HubMachine {
  Booted() { session.boot(); }
};

struct Profile : testing::Test {
  void mark(u32 count) {  // the end of each session creates a record
    while (count-- > 0) EXPECT_EQ(profile.command(kProfileEnd).status, IoStatus::ok);
  }
  std::vector<ProfileRecord> records() {
    const auto data = profile.get(kProfileRecords).data;
    std::vector<ProfileRecord> records(data.size() / sizeof(ProfileRecord));
    std::memcpy(records.data(), data.data(), data.size());
    return records;
  }
  IoStatus configure(std::string_view text, bool sends_terminator = true) {
    host::HubMessageData data;
    for (const char c : text) data.push_back(std::byte(c));
    if (sends_terminator) data.push_back({});
    return profile.command(kProfileConfigureByText, data).status;
  }
  u64 configured() { return profile.get(kProfileConfiguration).data.size() / sizeof(ProfileConfiguration); }
  u32 left_of_session() { return Reader(profile.get(kProfileSession).data).read<u32>(); }

  Booted machine;
  host::Session& session = machine.session;
  host::HubService& profile = machine.driver.service("profile");
};

TEST_F(Profile, AcceptsConfigurationsAsTextOrBinaryRecords) {
  EXPECT_EQ(configure("6:1:ff,b:0:1"), IoStatus::ok);
  EXPECT_EQ(configured(), 2u);
  EXPECT_EQ(configure("+6:1:ff,b:0:1"), IoStatus::ok);
  EXPECT_EQ(configured(), 1u) << "the first one is for the image's start";
  EXPECT_EQ(configure("6:1:ff,b:0:1", false), IoStatus::ok);
  EXPECT_EQ(configured(), 2u);
  for (const char* const wrong : {"6:1:1,6:1", "6:1:1:1", "6:9:1", "5:0:1"}) {
    EXPECT_EQ(configure(wrong), IoStatus::error) << wrong;
    EXPECT_EQ(configured(), 0u) << wrong;
  }
  const ProfileConfiguration valid{12, 7, ProfileMode::set, 5, {}}, nobody{3, 0, ProfileMode::set, 5, {}},
      impossible{14, 0, ProfileMode::set, 5, {}};
  EXPECT_EQ(profile.set(kProfileConfiguration, std::array{valid, impossible}), IoStatus::bad_argument);
  EXPECT_EQ(configured(), 0u);
  EXPECT_EQ(profile.set(kProfileConfiguration, std::array{nobody, valid}), IoStatus::unsupported);
  EXPECT_EQ(configured(), 1u);
}

TEST_F(Profile, ReturnsTheOldestRecordsFirst) {
  mark(6);
  const auto first = records(), second = records();
  ASSERT_EQ(first.size(), 4u) << "as many as fit";
  ASSERT_EQ(second.size(), 2u);
  EXPECT_EQ(second[0].sequence, first[3].sequence + 1);
  mark(3);
  EXPECT_EQ(profile.command(kProfileKeepNewest, bytes_of(u32{1})).status, IoStatus::ok);
  ASSERT_EQ(records().size(), 1u);
}

TEST_F(Profile, ReportsTheRemainingTimeOfASession) {
  EXPECT_EQ(left_of_session(), 0u);
  EXPECT_EQ(profile.set(kProfileSession, u32{1'000'000}), IoStatus::ok);
  session.run_for(300 * soc::kMillisecond);
  EXPECT_NEAR(left_of_session(), 700'000, 100);
  session.run_for(soc::kSecond);
  EXPECT_EQ(left_of_session(), 0u);
  EXPECT_EQ(records().size(), 1u);
}

// The queue wraps around several times and always keeps one slot free.
TEST_F(Profile, CanWriteToAQueueInTheHostsMemory) {
  constexpr u32 kSlots = 8, kSize = kSlots * sizeof(ProfileRecord);
  const host::Buffer memory = session.memory.allocate(4096);
  auto& queue = memory.at<ProfileRecordQueue>();
  queue.size = 1 << 20;
  const ProfileQueueLocation place{1, 4096, memory.address};
  EXPECT_EQ(profile.set(kProfileRecordQueue, place), IoStatus::error)
      << "it says that it is larger than it is";
  queue.size = kSize;
  EXPECT_EQ(profile.set(kProfileRecordQueue, place), IoStatus::ok);
  std::vector<u32> sequences;
  const auto read = [&] {
    for (; queue.read != queue.written; queue.read = (queue.read + u32{sizeof(ProfileRecord)}) % kSize)
      sequences.push_back(memory.at<ProfileRecord>(sizeof queue + queue.read).sequence);
  };
  for (u32 i = 0; i < 10; ++i) {
    mark(i);
    session.run_for(soc::kMillisecond);
    read();
  }
  profile.command(kProfileFlush);
  session.run_for(soc::kMillisecond);
  read();
  ASSERT_EQ(sequences.size(), 45u);
  for (u32 i = 1; i < sequences.size(); ++i) EXPECT_EQ(sequences[i], sequences[i - 1] + 1);
  EXPECT_FALSE(profile.reports.empty());
  EXPECT_EQ(profile.reports[0].type, kProfileReportType);
  const auto reported = Reader(profile.reports[0].data).read<ProfileRecord>();
  EXPECT_NEAR(static_cast<double>(reported.time), static_cast<double>(profile.reports[0].time), 100);
}

TEST_F(Profile, HostCanReplaceTheRecordQueueByAShorterOne) {
  for (const u32 slots : {64, 8}) {
    const host::Buffer memory = session.memory.allocate(4096);
    auto& queue = memory.at<ProfileRecordQueue>();
    queue.size = slots * u32{sizeof(ProfileRecord)};
    EXPECT_EQ(profile.set(kProfileRecordQueue, ProfileQueueLocation{1, 4096, memory.address}), IoStatus::ok);
    mark(slots / 2);
    session.run_for(soc::kMillisecond);
    EXPECT_EQ(queue.written, queue.size / 2);
    EXPECT_NE(memory.at<ProfileRecord>(sizeof queue).sequence, 0u);
  }
}

TEST_F(Profile, RecordsHapticRequests) {
  constexpr u32 kHaptics = 0x0B07'0003;
  host::HubService& haptics = machine.driver.service("bev-haptics-manager");
  EXPECT_EQ(configure("b:7:1"), IoStatus::ok);
  const std::array<u32, 10> request{0, 5};  // a request of the host that plays on no channel
  EXPECT_EQ(haptics.command(kPlayAsset, bytes_of(request)).status, IoStatus::ok);
  EXPECT_EQ(haptics.command(kPlayAsset).status, IoStatus::bad_argument);
  const auto noted = records();
  ASSERT_EQ(noted.size(), 2u);
  for (const ProfileRecord& record : noted) EXPECT_EQ(record.code, kHaptics);
  EXPECT_EQ(noted[0].words[0], 2u) << "asked for an asset";
  EXPECT_EQ(noted[0].words[3], 5u);
  EXPECT_EQ(noted[1].words[0], 3u) << "refused";
  EXPECT_EQ(noted[1].words[2], 0xE00002C2u);
}

// The amplifier cannot be switched on because the system management controller is not connected.
TEST_F(Profile, RecordsTheEndOfAFailedTap) {
  constexpr u32 kPlaybackEnded = 16;
  host::HubService& haptics = machine.driver.service("bev-haptics-manager");
  EXPECT_EQ(configure("b:7:1"), IoStatus::ok);
  EXPECT_EQ(haptics.set(kHapticsVerbose, u8{1}), IoStatus::ok);
  const PlayAssetRequest tap{.gains = {1 << 16}, .assets = {0, kNoAsset}};
  EXPECT_EQ(haptics.command(kPlayAsset, bytes_of(tap)).status, IoStatus::ok);
  session.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(std::ranges::count_if(session.syslog.lines,
                                  [](auto& line) { return line.text.starts_with("Amp request failed"); }),
            1);
  ProfileRecord last{};
  for (auto next = records(); !next.empty(); next = records()) last = next.back();
  EXPECT_EQ(last.words[0], kPlaybackEnded);
  EXPECT_EQ(last.words[3], static_cast<u32>(IoStatus::error));
}
}  // namespace
