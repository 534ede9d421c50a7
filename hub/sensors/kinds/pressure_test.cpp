#include "hub/sensors/kinds/pressure.h"

#include "hub/framework/services/table.h"
#include "hub/native/sensors.h"
#include "hub/sensors/kinds/accel.h"

namespace {
constexpr s32 kOne = 1 << 16;
constexpr u32 kAir = 100 * kOne;  // in kilopascal

class FakePressure final : public FakeChip<Pressure> {
 public:
  constexpr FakePressure() : FakeChip(controller_) {}
  void measure(u64) override {}

 private:
  ControllerWithClientStorage<PressureController, 8> controller_{*this};
};
class FakeAccel final : public FakeChip<Accel> {
 public:
  constexpr FakeAccel() : FakeChip(controller_) {}
  void measure(u64) override {}

 private:
  ControllerWithClientStorage<AccelController, 8> controller_{*this, AccelController::kSelectableFilters};
};
constinit FakePressure pressure;
constinit FakeAccel accel;

template <typename T>
IoStatus set(u32 key, const T& value) {
  return set_property(pressure.record, key, value, pressure.endpoint);
}

struct PressureCompensationTest : testing::Test {
  PressureCompensationTest() {
    native_start_services();
    EXPECT_EQ(set(kPressureCompensation, PressureCompensation{0, {65'536'000, 0, 0}, {}}), IoStatus::ok);
    EXPECT_EQ(set(kRawOutput, 0), IoStatus::ok);
    EXPECT_EQ(set(kReportInterval, 10'000), IoStatus::ok);
    native_reports.clear();
    start = HMX_get_time() + 1'000'000;
  }
  ~PressureCompensationTest() { EXPECT_EQ(set(kReportInterval, 0), IoStatus::ok); }

  void press(u64 time) const {
    HMX_main_runloop.call([&] { pressure.emitSample(start + time, 0, kAir); });
  }
  void move(u64 time, s32 x) const {
    const HMX_motion_sample sample{.number = 0, .event = 0, .x = x, .y = 0, .z = 0, .temperature = 0};
    HMX_main_runloop.call(
        [&] { HMX_service_publish(accel.record, kAccelerationSample, 0, start + time, bytes_of(sample)); });
  }
  // Returns the corrected and the uncorrected value of each sample since the last call, in kilopascal above normal.
  static std::vector<std::pair<int, int>> take() {
    std::vector<std::pair<int, int>> found;
    int corrected = 0;
    for (const NativeReport& report : std::exchange(native_reports, {})) {
      if (report.service != "pressure") continue;
      const int value = static_cast<int>(report.as<HMX_pressure_sample>().pressure - kAir) / kOne;
      if (report.header.type == kInternalPressureSample) found.emplace_back(corrected, value);
      corrected = value;
    }
    return found;
  }

  u64 start;
};
using Samples = std::vector<std::pair<int, int>>;

TEST_F(PressureCompensationTest, UsesTheLastAccelerationBeforeTheSample) {
  EXPECT_EQ(accel.configured.interval, 1'250u) << "it needs samples";
  press(100'000);
  move(200'000, kOne);
  EXPECT_EQ(take(), (Samples{{0, 0}})) << "it was before all accelerations";
  press(300'000);
  move(300'000, 5 * kOne);
  EXPECT_EQ(take(), Samples()) << "a nearer one may still come";
  move(310'000, -9 * kOne);
  EXPECT_EQ(take(), (Samples{{-1, 0}}));
  press(400'000);
  move(450'000, 0);
  press(440'000);
  EXPECT_EQ(take(), (Samples{{9, 0}, {9, 0}}));
}

// The barometer and the accelerometer both deliver their samples in batches of 80 ms.
TEST_F(PressureCompensationTest, CorrectsEverySampleOfABatch) {
  EXPECT_EQ(set(kReportInterval, 2'500), IoStatus::ok);
  for (int batch = 0; batch < 10; ++batch) {
    const u64 begin = u64(batch) * 80'000;
    for (u64 time = 2'000; time < 80'000; time += 4'166) press(begin + time);
    for (u64 time = 0; time < 80'000; time += 10'000) move(begin + time, -kOne);
  }
  const Samples samples = take();
  EXPECT_GE(samples.size(), 9u * 19);
  EXPECT_EQ(samples, Samples(samples.size(), {1, 0}));
}

TEST_F(PressureCompensationTest, DeliversSamplesIfTheAccelerometerIsSilent) {
  for (u64 i = 0; i < 4'000; ++i) press(i * 16'666);
  EXPECT_GE(take().size(), 3'980u);
  EXPECT_EQ(set(kReportInterval, 1'000'000), IoStatus::ok);
  press(70'000'000);
  press(71'000'000);
  press(72'000'000);
  native_reports.erase(native_reports.begin(), native_reports.end() - 2);
  EXPECT_EQ(native_reports[0].header.time, start + 71'000'000) << "the last but one";
}

TEST_F(PressureCompensationTest, DeliversWaitingSamplesWhenCompensationStops) {
  for (u32 i = 0; i < 4; ++i) press(1'000 + i * 10'000);
  EXPECT_EQ(take().size(), 0u);
  EXPECT_EQ(set(kRawOutput, 1), IoStatus::ok);
  EXPECT_EQ(take().size(), 4u);
  EXPECT_FALSE(accel.is_on);
  EXPECT_EQ(get_property(pressure.record, kPressureCompensationActive), 0u);
  press(100'000);
  EXPECT_EQ(native_reports.size(), 1u) << "as it is";
  EXPECT_EQ(set(kPressureCompensationEnabled, 0), IoStatus::ok);
  EXPECT_EQ(set(kRawOutput, 0), IoStatus::ok);
  EXPECT_FALSE(accel.is_on);
  EXPECT_EQ(set(kPressureCompensationEnabled, 1), IoStatus::ok);
  EXPECT_TRUE(accel.is_on);
  EXPECT_EQ(set(kUncorrected, 1), IoStatus::ok);
  EXPECT_FALSE(accel.is_on);
  EXPECT_EQ(set(kUncorrected, 0), IoStatus::ok);
  EXPECT_TRUE(accel.is_on);
  EXPECT_EQ(set(kReportInterval, 0), IoStatus::ok);
  EXPECT_FALSE(accel.is_on);
}

// The accelerations for a longer batch would no longer be stored when it arrives.
TEST_F(PressureCompensationTest, LimitsTheLatencyOfARunningSensor) {
  EXPECT_EQ(set(kRawOutput, 1), IoStatus::ok);
  EXPECT_EQ(set(kLatency, 1'000'000), IoStatus::ok);
  EXPECT_EQ(pressure.configured.latency, 1'000'000u);
  EXPECT_EQ(set(kRawOutput, 0), IoStatus::ok);
  EXPECT_EQ(pressure.configured.latency, 80'000u);
  EXPECT_EQ(set(kLatency, 0), IoStatus::ok);
}

TEST_F(PressureCompensationTest, CancelsEvenAFailedRequestForAcceleration) {
  EXPECT_EQ(set(kReportInterval, 0), IoStatus::ok);
  accel.status = IoStatus::io_error;
  EXPECT_EQ(set(kReportInterval, 10'000), IoStatus::ok);
  accel.status = IoStatus::ok;
  EXPECT_EQ(set(kReportInterval, 0), IoStatus::ok);
  EXPECT_EQ(accel.controller->requestedInterval(), 0u);
}

TEST_F(PressureCompensationTest, ResumedAccelerometerRunsOnlyIfPressureIsMeasured) {
  const auto suspend = [](u32 on) {
    EXPECT_EQ(set_property(accel.record, kSuspended, on, accel.endpoint), IoStatus::ok);
  };
  for (const u32 interval : {0, 10'000}) {
    suspend(1);
    EXPECT_EQ(set(kReportInterval, interval), IoStatus::ok);
    suspend(0);
    EXPECT_EQ(accel.is_on, interval != 0);
  }
  move(299'000, kOne);
  press(300'000);
  move(310'000, 0);
  EXPECT_EQ(take(), (Samples{{-1, 0}}));
}
}  // namespace
SERVICE(bap482_pressure, pressure);
SERVICE(bmi284_accelerometer, accel);
