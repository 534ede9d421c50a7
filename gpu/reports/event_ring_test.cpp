#include "gpu/reports/event_ring.h"

#include <gtest/gtest.h>

#include "gpu/reports/host_ring.h"

GpuSharedRecords kpqShared;

u32 current_log_source() { return 0; }
u64 now() {
  static u64 time = 0;
  return time += 1000;
}
RingWriteLock::RingWriteLock() : is_masked_(false), is_held_(true) {}
RingWriteLock::~RingWriteLock() {}
void publish(GpuRing& ring, u32 write) { ring.write = write; }
void notify_host() {}

namespace {
TEST(GpuEventRing, LostEventsAreReportedWithTheNextEventThatFits) {
  constexpr u32 kCapacity = kGpuEventRingEntryCount - 1, kEvent = 7;
  GpuRing ring{};
  GpuEventRecord records[kGpuEventRingEntryCount]{};
  kpqShared.events = {&ring, records};
  const auto post = [] { kpqEventRingPost(kEvent, 0, 0, 0, 0, 0); };
  for (u32 i = 0; i < kCapacity + 3; ++i) post();
  ring.read = 1;
  post();
  EXPECT_EQ(+ring.write, kCapacity) << "both records need an entry";
  ring.read = 2;
  post();
  EXPECT_EQ(+ring.write, 1u);
  EXPECT_EQ(+records[kCapacity].code_and_context, kEvent);
  EXPECT_EQ(+records[0].code_and_context, static_cast<u32>(GpuEvent::kEventsLost));
  EXPECT_EQ(+records[0].arguments[0], 4u);
  ring.read = 1;
  post();
  EXPECT_EQ(+ring.write, 2u) << "the lost events were already reported";
}
}  // namespace
