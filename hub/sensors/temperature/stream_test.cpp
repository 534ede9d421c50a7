#include "hub/sensors/temperature/stream.h"

#include <gtest/gtest.h>

#include "hub/framework/services/table.h"
#include "hub/native/framework.h"

namespace {
struct Collector final : HMXService {};
constinit Collector collector;
}  // namespace
SERVICE(temperature_batches, collector);

namespace {
struct Source final : TemperatureStream {
  Source() : TemperatureStream(1) { service = HMX_service_record_of(&collector); }
  IoStatus probe() override { return IoStatus::ok; }
  void enable(bool, u8) override {}
  using TemperatureStream::add, TemperatureStream::flush;
};

// The sensor may be off for minutes between two samples.
TEST(TemperatureStream, ReportsTheTimeOfEachSample) {
  constexpr u64 kSecond = 24'000'000;
  native_start_services();
  Source source;
  std::vector<u64> taken, told;
  for (const u64 second : {10, 15, 20, 220, 225, 400, 405}) taken.push_back(second * kSecond);
  for (const u64 time : taken) source.add(time, 0);
  source.flush();
  for (const NativeReport& report : native_reports) {
    const auto batch = report.as<HMX_temperature_batch>();
    for (u32 i = 0; i < batch.count; ++i) told.push_back(batch.start + batch.entries[i].time);
  }
  EXPECT_EQ(told, taken);
}
}  // namespace
