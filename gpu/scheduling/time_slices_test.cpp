#include "gpu/scheduling/time_slices.h"

#include <gtest/gtest.h>

#include <vector>

#include "gpu/memory/init_data.h"
#include "gpu/memory/settings.h"
#include "gpu/scheduling/parking.h"
#include "gpu/threads/work_state_lock.h"
#include "gpu/work/channel.h"

GpuSharedTable* kpqSharedTable;
GpuSharedRecords kpqShared;
GpuConfiguration kpqConfiguration;
GpuSettings kpqSettings;
Channel kpqChannels[kGpuChannelCount];
_ksq_lock kpqWorkStateLock;
u32 kpqFrequency = 64512;

// All addresses other than null are valid, since the records belong to the test.
bool is_host_memory(u64 address, u64) { return address; }
void kpqEventRingPost(u32, u32, u64, u64, u64, u64) {}
void set_parked(u32, bool) {}

namespace {
struct TimeSlices : testing::Test {
  TimeSlices() {
    kpqSharedTable = &table_;
    kpqTimeSliceReset(true);
  }

  ~TimeSlices() override { kpqTimeSliceReset(true); }

  // A context with work, which therefore has a channel.
  struct Context {
    GpuTimeSlice slice{.group = GpuTimeSlice::kNone, .slot = GpuTimeSlice::kNone, .is_new = 1};
    GpuChannelContext context{};
  };
  Context& begin(u32 channel, u32 group, u32 scheduling_class = 0) {
    Context& it = contexts_[channel];
    it.context.group = group;
    it.context.time_slice = {reinterpret_cast<u64>(&it.slice)};
    kpqChannels[channel].context = &it.context;
    kpqChannels[channel].scheduling_class = scheduling_class;
    it.slice.countdown = GpuTimeSlice::kMaxIdleSchedulerPasses;
    kpqChannels[channel].time_slice = join_time_slice(kpqChannels[channel], it.slice);
    return it;
  }
  void end(u32 channel) { leave_time_slice(kpqChannels[channel]); }

  GpuSharedTable table_{};
  std::vector<Context> contexts_ = std::vector<Context>(kGpuChannelCount);
};

TEST_F(TimeSlices, HigherPriorityContextsGetMoreOfTheirGroupsTime) {
  const Context &first = begin(0, 7, 0), &second = begin(1, 7, 1), &other = begin(2, 8, 0);
  EXPECT_EQ(table_.scheduler.groups, 2u);
  expire_time_slices();
  constexpr u32 kTime = 16000 * 8;
  EXPECT_EQ(first.slice.budget, kTime * 20 / (2 * 35));
  EXPECT_EQ(second.slice.budget, kTime * 15 / (2 * 35));
  EXPECT_EQ(other.slice.budget, kTime * 20 / (2 * 20));
}

TEST_F(TimeSlices, BudgetsShrinkWhenAnotherGroupJoins) {
  const Context& first = begin(0, 7);
  expire_time_slices();
  const u32 alone = first.slice.budget;
  begin(1, 8);
  expire_time_slices();
  EXPECT_EQ(first.slice.budget, alone / 2);
}

TEST_F(TimeSlices, AreFreedAfterSomeIdleTime) {
  const Context& context = begin(5, 7);
  end(5);
  for (u32 i = 1; i < GpuTimeSlice::kMaxIdleSchedulerPasses; ++i) expire_time_slices();
  EXPECT_NE(context.slice.slot, GpuTimeSlice::kNone);
  expire_time_slices();
  EXPECT_EQ(context.slice.slot, GpuTimeSlice::kNone);
  EXPECT_EQ(table_.scheduler.groups, 0u);
}

// The scheduler has room for 64 groups, but the host can use more group identifiers.
TEST_F(TimeSlices, IdleSlicesAreFreedFirstForNewContexts) {
  constexpr u32 kGroups = 64;
  for (u32 i = 0; i < kGroups; ++i) begin(i, i);
  end(10);
  const Context& next = begin(100, 100);
  EXPECT_EQ(contexts_[10].slice.slot, GpuTimeSlice::kNone);
  EXPECT_EQ(next.slice.slot, kGroups) << "slots were free, so only the group is reused";
  EXPECT_EQ(next.slice.group, 10);
  begin(101, 101);
  EXPECT_EQ(kpqChannels[63].time_slice, nullptr);
  end(63);
  EXPECT_EQ(table_.scheduler.groups, kGroups);
}

// Most groups have two contexts with a slice each. Such a group is only free after both slices were freed.
TEST_F(TimeSlices, LastFreedSliceAlsoFreesTheRecordOfItsGroup) {
  constexpr u32 kGroups = 64, kOthers = 4;
  for (u32 i = 0; i < 2 * kGroups - kOthers; ++i) begin(i, i < kGroups ? i : 2 * kGroups - 1 - i);
  for (u32 i = 0; i < kOthers; ++i)
    EXPECT_NE(begin(2 * kGroups - 1 - i, 1000 + i).slice.slot, GpuTimeSlice::kNone);
  EXPECT_LE(table_.scheduler.groups, kGroups);
}
}  // namespace
