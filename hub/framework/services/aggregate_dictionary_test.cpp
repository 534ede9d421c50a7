#include "hub/framework/services/aggregate_dictionary.h"

#include <gtest/gtest.h>

#include "common/bytes.h"
#include "hub/framework/services/table.h"
#include "hub/native/framework.h"

namespace {
struct Counting final : HMXService {
  IoStatus init(RunLoop& main) override {
    extensions.append(&statistics);
    return HMXService::init(main);
  }
  AggregateDictionaryExtension statistics{*this};
};
constinit Counting application;
}  // namespace
SERVICE(application, application);

namespace {
struct AggregateDictionary : testing::Test {
  struct SentEntry {
    u16 index;
    u32 kind, key, value;
    bool operator==(const SentEntry&) const = default;
  };

  static void SetUpTestSuite() {
    native_start_services();
    EXPECT_EQ(command(kAggregateMark, 1), IoStatus::ok);
    EXPECT_TRUE(sent_entries().empty()) << "it is not enabled yet";
    EXPECT_EQ(command(kAggregateEnable), IoStatus::ok);
    EXPECT_EQ(sent_entries(), (std::vector<SentEntry>{{0, AggregateEntry::mark, 1, 0}}));
  }
  static IoStatus command(u32 code, u32 key = 0, u32 value = 0) {
    std::array<u8, 4> answer;
    Writer out(answer);
    return HMX_service_call(HMX_service_record_of(&application), code, bytes_of(std::array{key, value}), out);
  }
  static std::vector<SentEntry> sent_entries() {
    std::vector<SentEntry> all;
    for (const NativeReport& report : std::exchange(native_reports, {})) {
      EXPECT_EQ(report.header.type, kAggregateReportType);
      const auto entry = report.as<AggregateEntry>();
      all.push_back({report.header.sequence, entry.kind, entry.key, entry.value_or_sum});
    }
    return all;
  }
};

TEST_F(AggregateDictionary, CollectsEntriesUntilThereAreEnoughForAReport) {
  const auto note = [](u32 code, u32 value) { EXPECT_EQ(command(code, 5, value), IoStatus::ok); };
  for (u32 i = 0; i < 3; ++i) {
    note(kAggregateCountAndSendLater, 70);
    note(kAggregateSumAndSendLater, 70);
    note(kAggregateSetAndSendLater, i);
    note(kAggregateMarkAndSendLater, 70);
  }
  EXPECT_TRUE(sent_entries().empty());
  EXPECT_EQ(command(kAggregateSend), IoStatus::ok);
  EXPECT_EQ(sent_entries(), (std::vector<SentEntry>{{0, 5 + 3, 5, 70},
                                                    {1, AggregateEntry::sum, 5, 210},
                                                    {2, AggregateEntry::value, 5, 2},
                                                    {3, AggregateEntry::mark, 5, 0}}));
  for (u32 value = 0; value < 8; ++value) note(kAggregateCountAndSendLater, value);
  EXPECT_EQ(sent_entries().size(), 8u);
  EXPECT_EQ(command(6), IoStatus::unsupported);
}
}  // namespace
