// needs: hub/native
#include "hub/framework/endpoints/report_store.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <vector>

#include "common/bytes.h"
#include "hub/framework/endpoints/endpoint.h"

namespace {
constexpr ReportStore::Target kReader = ReportStore::Target::reader;

struct Adapter final : EndpointAdapter {
  explicit Adapter(HMXEndpoint& endpoint) : EndpointAdapter(endpoint) {}
  void receive(u32, Bytes) override {}
  bool sendReport(const ServiceRecord&, u32, u32, std::span<const PayloadPart>) override { return false; }
};

struct Endpoint final : HMXEndpoint {
  Endpoint() : HMXEndpoint({.name = "played"}, adapter) {}
  void start(RunLoop&) override {}
  bool enqueueReport(u32, std::span<const PayloadPart>, u32, u32) override { return false; }
  bool write_stored_report(u32 connection, std::span<const PayloadPart>, u32) override {
    if (taken.size() == room) return false;
    taken.push_back(connection);
    return true;
  }

  Adapter adapter{*this};
  std::vector<u32> taken;
  std::size_t room = 1000;
};

TEST(ReportStore, KeepsReportsForAReaderThatTakesOneAtATime) {
  Endpoint ring, registers;
  registers.room = 0;
  const u32 payload = 7;
  const std::array<PayloadPart, 1> parts{bytes_of(payload)};
  for (u32 i = 0; i < 3; ++i)
    for (HMXEndpoint* const endpoint :
         {static_cast<HMXEndpoint*>(&registers), static_cast<HMXEndpoint*>(&ring)})
      EXPECT_TRUE(report_store.store({endpoint, kReader, i, 0}, parts));
  EXPECT_TRUE(report_store.write_reports(ring, kReader));
  EXPECT_FALSE(report_store.write_reports(registers, kReader));
  EXPECT_EQ(ring.taken, (std::vector<u32>{0, 1, 2}));
  for (; registers.room < 3; ++registers.room) EXPECT_FALSE(report_store.write_reports(registers, kReader));
  EXPECT_TRUE(report_store.write_reports(registers, kReader));
  EXPECT_EQ(registers.taken, (std::vector<u32>{0, 1, 2}));
}

TEST(ReportStore, HasSpaceForOtherReadersWhileOneIsSlow) {
  Endpoint ring, registers;
  const std::array<std::byte, 1000> payload{};
  const std::array<PayloadPart, 1> parts{payload};
  const auto keep = [&](Endpoint& endpoint, u32 connection) {
    return report_store.store({&endpoint, kReader, connection, 0}, parts);
  };
  for (u32 i = 0; i < 100; ++i) {
    ASSERT_TRUE(keep(ring, i));
    ASSERT_TRUE(i != 5 || keep(registers, i));
    ASSERT_TRUE(i % 10 != 9 || report_store.write_reports(ring, kReader));
  }
  ASSERT_EQ(ring.taken.size(), 100u);
  EXPECT_TRUE(std::ranges::is_sorted(ring.taken));
  EXPECT_TRUE(report_store.write_reports(registers, kReader));
  EXPECT_EQ(registers.taken, std::vector<u32>{5});
}

TEST(ReportStore, DiscardsCommandAnswersWhenTheReaderHasRestarted) {
  Endpoint ring;
  const u32 payload = 7;
  const std::array<PayloadPart, 1> parts{bytes_of(payload)};
  for (const u32 flags : {u32{kReportIsAnswerFlag}, u32{kWakeHost}, u32{kReportIsAnswerFlag}})
    EXPECT_TRUE(report_store.store({&ring, kReader, flags, flags}, parts));
  report_store.remove_reports_of(ring, true);
  EXPECT_TRUE(report_store.write_reports(ring, kReader));
  EXPECT_EQ(ring.taken, std::vector<u32>{kWakeHost});
}
}  // namespace
