#include "display/registry/reporters.h"

#include <gtest/gtest.h>

#include <vector>

#include "kernel/host/io_reporting.h"

KSQ_status _ksq_ioreport_add_simple(const KSQ_ioreport_channel*, KSQ_ioreport_value, void*) {
  return KSQ_ST_OK;
}
KSQ_status _ksq_ioreport_add_array(const KSQ_ioreport_channel*, KSQ_ioreport_array_value, void*) {
  return KSQ_ST_OK;
}

namespace {
TEST(Reporters, SortIntervalsIntoBucketsOfFramePeriods) {
  constexpr u64 kPeriod = 100;
  constexpr struct {
    u64 interval;
    u32 bucket;
  } kCases[] = {{1, 0}, {100, 0}, {149, 0}, {150, 1}, {1100, 10}, {2000, 10}};
  for (const auto& [interval, bucket] : kCases) {
    GXV::IntervalHistogram histogram;
    histogram.add_to_histogram(7, kPeriod);
    histogram.add_to_histogram(7 + interval, kPeriod);
    histogram.add_to_histogram(7 + 2 * interval, kPeriod);
    for (u32 i = 0; i < GXV::IntervalHistogram::kBucketCount; ++i)
      EXPECT_EQ(histogram[i], i == bucket ? 2u : 0u) << "interval " << interval << ", bucket " << i;
  }
}

TEST(Reporters, RejectValuesForUnknownChannels) {
  const std::vector<GXVSimpleReporter::Channel> channels(17, {5, "five"});
  GXVSimpleReporter reporter;
  EXPECT_EQ(reporter.report_simple_value(std::array{GXVSimpleReporter::ReportedValue{5, 1}}), GXV_INVALID);
  EXPECT_FALSE(reporter.init_simple("many", channels));  // a reporter has at most 16 channels
  EXPECT_EQ(reporter.report_simple_value(std::array{GXVSimpleReporter::ReportedValue{5, 1}}), GXV_OK);
  EXPECT_EQ(reporter.report_simple_value(
                std::array{GXVSimpleReporter::ReportedValue{5, 2}, GXVSimpleReporter::ReportedValue{6, 2}}),
            GXV_INVALID);
}
}  // namespace
