// needs: kernel/scheduler kernel/threads
#include "hub/framework/profile/profiler.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"
#include "hub/framework/profile/queue.h"

LogCoalescer* HMX_log_coalescer() { return nullptr; }
KSQ_status _ksq_os_log_write(LogCoalescer*, u8, const char*, const u8*) { return KSQ_ST_OK; }

namespace {
std::vector<ProfileRecord> take() {
  std::vector<ProfileRecord> records(ProfileRecords::kCapacity);
  records.resize(HMX_profile_records.read_records(records));
  return records;
}
void set(u32 profiler, u32 slot, u32 value) {
  EXPECT_EQ(HMX_profiler_get(profiler)->configure({profiler, slot, ProfileMode::set, value, {}}),
            IoStatus::ok);
}

TEST(Profiler, RecordsTheEventsThatItsSlotsSelect) {
  Profiler* const six = HMX_profiler_get(6);
  Profiler* const eleven = HMX_profiler_get(11);
  EXPECT_EQ(HMX_profiler_get(10), nullptr);
  EXPECT_EQ(six->configure({6, 3, ProfileMode::set, 1, {}}), IoStatus::bad_argument);
  HMX_profile_event6(six, 1, 3, 60, 1, 2, 3, 4);
  EXPECT_TRUE(take().empty());

  set(6, 1, 1 << 3);
  HMX_profile_event6(six, 1, 3, 60, 1, 2, 3, 4);
  HMX_profile_event6(six, 1, 4, 60, 1, 2, 3, 4);
  set(11, 7, 0x10);
  const u8 data[40] = {9, 8, 7};
  for (const u32 type : {4, 5}) HMX_profile_short_data11(eleven, type, data, sizeof data);
  const auto records = take();
  ASSERT_EQ(records.size(), 2u);
  EXPECT_EQ(records[0].code, 0x0601'0303u);
  EXPECT_EQ(std::vector<u32>(records[0].words, records[0].words + 6), (std::vector<u32>{60, 3, 1, 2, 3, 4}));
  EXPECT_EQ(records[1].code, 0x0B07'0402u);
  EXPECT_EQ(records[1].sequence, records[0].sequence + 1);
  EXPECT_EQ(records[1].bytes[2], 9);
}

TEST(Profiler, CountsTheReasonsForWakingTheHost) {
  WakeProfiler profiler;
  const auto set_mode = [&](u32 value) {
    EXPECT_EQ(profiler.configure({WakeProfiler::kProfilerIndex, 0, ProfileMode::set, value, {}}),
              IoStatus::ok);
  };
  HMX_profile_wake(&profiler, 7, &profiler);
  set_mode(1);
  for (const u32 reason : {7u, 7u, 0xFFFFu}) HMX_profile_wake(&profiler, reason, &profiler);
  EXPECT_EQ(profiler.wakes[7], 2u);
  EXPECT_TRUE(take().empty());

  set_mode(2);
  HMX_profile_wake(&profiler, 7, &profiler);
  EXPECT_EQ(profiler.wakes[7], 2u);
  const auto records = take();
  ASSERT_EQ(records.size(), 1u);
  EXPECT_EQ(records[0].code, 0x0A00'010Du);
  EXPECT_EQ(records[0].words[0], 7u);
  const WakeProfiler* endpoint;
  std::memcpy(&endpoint, &records[0].words[1], sizeof endpoint);
  EXPECT_EQ(endpoint, &profiler);
}

TEST(Profiler, SplitsLongData) {
  set(6, 0, 1);
  std::vector<u8> data(50);
  for (u8 i = 0; i < data.size(); ++i) data[i] = i;
  HMX_profile_data6(HMX_profiler_get(6), 0, 0, 7, data.data(), 50);
  HMX_profile_data6(HMX_profiler_get(6), 0, 0, 7, nullptr, 0);
  const auto records = take();
  ASSERT_EQ(records.size(), 4u);
  for (u32 i = 0; i < 3; ++i) {
    EXPECT_EQ(records[i].bytes[2], 50);
    EXPECT_EQ(records[i].bytes[4], i < 2 ? 24 : 2);
    EXPECT_EQ(records[i].bytes[6], 24 * i);
    EXPECT_EQ(records[i].bytes[8], 24 * i);
  }
  EXPECT_EQ(records[3].bytes[4], 0);
}
}  // namespace
