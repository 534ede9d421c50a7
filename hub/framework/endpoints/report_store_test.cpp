// needs: hub/native hub/framework/services hub/framework/run_loops kernel/threads
#include "hub/framework/endpoints/report_store.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "common/bytes.h"
#include "hub/framework/endpoints/endpoint.h"

namespace {
struct Adapter final : EndpointAdapter {
  explicit Adapter(HMXEndpoint& endpoint) : EndpointAdapter(endpoint) {}
  void receive(u32, Bytes) override {}
  bool sendReport(const ServiceRecord&, u32, u32, std::span<const RingPart>) override { return false; }
};

struct Endpoint final : HMXEndpoint {
  explicit Endpoint(u32 options = 0) : HMXEndpoint({.name = "played", .options = options}, adapter) {}
  void start(RunLoop&) override {}
  bool enqueueReport(u32 connection, std::span<const RingPart> parts, u32 flags, u32 reason) override {
    if (is_busy)
      return report_store.keep({this, ReportStore::Goal::reader, connection, flags, reason}, parts);
    taken.push_back(connection);
    return true;
  }

  Adapter adapter{*this};
  std::vector<u32> taken;
  bool is_busy = false;
};

TEST(ReportStore, LeavesReportsToWhoTakesOneAtATime) {
  Endpoint ring, registers(kTakesOneReport);
  registers.is_busy = true;
  const u32 payload = 7;
  const std::array<RingPart, 1> parts{bytes_of(payload)};
  for (u32 i = 0; i < 3; ++i)
    for (HMXEndpoint* const endpoint :
         {static_cast<HMXEndpoint*>(&registers), static_cast<HMXEndpoint*>(&ring)})
      EXPECT_TRUE(report_store.keep({endpoint, ReportStore::Goal::reader, i, 0, 0}, parts));
  EXPECT_TRUE(report_store.replay(nullptr));
  EXPECT_EQ(ring.taken, (std::vector<u32>{0, 1, 2}));
  registers.is_busy = false;
  while (report_store.replay_next(registers)) {
  }
  EXPECT_EQ(registers.taken, (std::vector<u32>{0, 1, 2}));
}

TEST(ReportStore, HasRoomForOthersWhileOneIsNotTaken) {
  Endpoint ring, registers(kTakesOneReport);
  const std::array<std::byte, 1000> payload{};
  const std::array<RingPart, 1> parts{payload};
  const auto keep = [&](Endpoint& endpoint, u32 connection) {
    return report_store.keep({&endpoint, ReportStore::Goal::reader, connection, 0, 0}, parts);
  };
  for (u32 i = 0; i < 100; ++i) {
    ASSERT_TRUE(keep(ring, i));
    ASSERT_TRUE(i != 5 || keep(registers, i));
    ASSERT_TRUE(i % 10 != 9 || report_store.replay(&ring));
  }
  ASSERT_EQ(ring.taken.size(), 100u);
  EXPECT_TRUE(std::ranges::is_sorted(ring.taken));
  EXPECT_TRUE(report_store.replay_next(registers));
  EXPECT_EQ(registers.taken, std::vector<u32>{5});
}
}  // namespace
