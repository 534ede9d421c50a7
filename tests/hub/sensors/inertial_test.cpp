// needs: images/hubfw
// Acceleration and rotation as the host gets them, with each model of inertial sensor.
#include <gtest/gtest.h>

#include <algorithm>
#include <numbers>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/motion/core/commands.h"
#include "hub/sensors/inertial/time_base.h"
#include "hub/sensors/kinds/motion_sensor.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"
#include "soc/hub/bmi284.h"

namespace {
using Chip = soc::HubBoardOptions::InertialSensor;
using soc::Wrist;

struct Booted : host::HubMachine {
  explicit Booted(Chip chip) : HubMachine("hubfw", {}, {.inertial = chip}) { session.boot(); }
};

struct InertialSensor : testing::TestWithParam<Chip> {
  InertialSensor() {
    for (host::HubService* sensor : {&accelerometer, &gyroscope})
      for (const u32 key : {kFilterEnabled, kIntervalCapped})
        EXPECT_EQ(sensor->set(key, u32{0}), IoStatus::ok);
  }

  void request(host::HubService& sensor, u32 key, u32 value) {
    EXPECT_EQ(sensor.set(key, value), IoStatus::ok);
  }
  template <typename Truth>
  double largest_error(const host::HubService& sensor, Truth truth) {
    double largest = 0;
    for (const host::HubReport& report : sensor.reports) {
      const auto sample = Reader(report.data).read<HMX_motion_sample>();
      const soc::Vector reported{from_q16(sample.x), from_q16(sample.y), from_q16(sample.z)};
      const double seconds = static_cast<double>(report.time) / 1e6;
      largest = std::max(largest, norm(reported - truth(machine.board.wrist.readings_at(seconds))));
    }
    return largest;
  }

  Booted machine{GetParam()};
  host::Session& session = machine.session;
  host::HubService& accelerometer = machine.driver.service("accel");
  host::HubService& gyroscope = machine.driver.service("gyro");
};

TEST_P(InertialSensor, MeasuresTheWristsMotion) {
  machine.board.start_movements(
      {{Wrist::still, 0.2}, {Wrist::lowered, 0.8}, {Wrist::walking, 2}, {Wrist::raised, 0.6}});
  for (host::HubService* sensor : {&accelerometer, &gyroscope}) request(*sensor, kReportInterval, 5'000);
  session.run_for(4 * soc::kSecond);
  EXPECT_NEAR(static_cast<double>(accelerometer.reports.size()), 800, 5);
  EXPECT_NEAR(static_cast<double>(gyroscope.reports.size()), 800, 10);
  constexpr double kDegreesPerRadian = 180 / std::numbers::pi;
  EXPECT_LT(largest_error(accelerometer, [](const Wrist::Readings& felt) { return felt.acceleration; }),
            0.002);
  EXPECT_LT(
      largest_error(gyroscope, [](const Wrist::Readings& felt) { return kDegreesPerRadian * felt.rotation; }),
      0.11);  // an error of one step of the sensor on each of the three axes, in degrees a second
}

TEST_P(InertialSensor, AnnouncesTheBatchPeriodOfEachRate) {
  constexpr soc::Time kSameBatch = soc::kMillisecond;
  u32 batches = 0;
  soc::Time last = 0;
  accelerometer.on_report = [&](const host::HubReport&) {
    batches += machine.chip.now() - std::exchange(last, machine.chip.now()) > kSameBatch;
  };
  for (const u32 interval : {5'000, 1'250, 2'500}) {
    request(accelerometer, kReportInterval, interval);
    session.run_for(soc::kSecond);
    batches = 0;
    session.run_for(2 * soc::kSecond);
    const u32 period = Reader(accelerometer.get(kBatchPeriod).data).read<u32>();
    EXPECT_NEAR(batches, 2'000'000 / period, 1) << interval;
  }
}

// Some chips switch the gyroscope off with a delay.
TEST_P(InertialSensor, AnnouncesTheGyroscopesBatchPeriodAfterAShortPause) {
  for (host::HubService* sensor : {&accelerometer, &gyroscope}) request(*sensor, kReportInterval, 5'000);
  session.run_for(soc::kSecond);
  for (const u32 interval : {0, 5'000}) request(gyroscope, kReportInterval, interval);
  session.run_for(soc::kSecond);
  EXPECT_EQ(gyroscope.get(kBatchPeriod).data, accelerometer.get(kBatchPeriod).data);
}

// The sensor runs at the rate that the faster of its two clients needs. The slower client must still get real samples
// with their exact times, and no later than requested.
TEST_P(InertialSensor, SlowClientGetsSamplesOnTimeDespiteAFasterClient) {
  constexpr u32 kFastest = 1250;
  std::vector<u64> measured;
  machine.board.imu->on_sample = [&](soc::Time now) { measured.push_back(now / soc::kMicrosecond); };
  u64 last = 0;
  u32 interval_before = 100'000;
  for (const u32 interval : {20'000u, kFastest})
    for (const u32 others : {0u, 2'500u, 20'000u})
      for (const u32 latency : {0, 100'000, 33'000}) {
        request(accelerometer, kReportInterval, interval);
        request(gyroscope, kReportInterval, others);
        request(accelerometer, kLatency, latency);
        session.run_for(250 * soc::kMillisecond);
        for (const host::HubReport& report : accelerometer.reports) {
          EXPECT_TRUE(std::ranges::binary_search(measured, report.time)) << report.time;
          EXPECT_GT(report.time, last);
          const auto due = std::ranges::lower_bound(measured, last + std::max(interval, interval_before));
          if (last && due != measured.end()) {
            EXPECT_LE(report.time, *due);
          }
          last = report.time;
        }
        accelerometer.reports.clear();
        interval_before = interval;
      }
}

// During production, the period of each sensor's clock is measured and stored.
TEST_P(InertialSensor, RefusesAnImpossibleClockPeriod) {
  struct {
    u32 version, value, percentage;
  } const still{2, 0, 100}, without_unit{2, 10'000, 0}, likely{2, 10'010, 100};
  EXPECT_EQ(accelerometer.set(kTimeBaseProperty, still), IoStatus::bad_argument);
  EXPECT_EQ(accelerometer.set(kTimeBaseProperty, without_unit), IoStatus::bad_argument);
  EXPECT_EQ(accelerometer.set(kTimeBaseProperty, likely), IoStatus::ok);
  EXPECT_EQ(Reader(accelerometer.get(kTimeBaseProperty).data).read<u32>(), 10'010u);

  const std::array<u32, 4> single_clock{3, 10'020, 100, 0};
  const bool has_two_clocks = GetParam() == Chip::bmi262 || GetParam() == Chip::bmi282;
  EXPECT_EQ(accelerometer.set(kTimeBaseProperty, single_clock),
            has_two_clocks ? IoStatus::bad_argument : IoStatus::ok);
}

TEST_P(InertialSensor, MeasuresCorrectlyWithAnyRangeAndClock) {
  machine.board.start_movements({{Wrist::still, 10}});
  request(accelerometer, kReportInterval, 20'000);
  const auto is_true = [&] {
    session.run_for(100 * soc::kMillisecond);
    accelerometer.reports.clear();
    session.run_for(100 * soc::kMillisecond);
    const auto felt = [](const Wrist::Readings& feeling) { return feeling.acceleration; };
    return !accelerometer.reports.empty() && largest_error(accelerometer, felt) < 0.002;
  };
  for (const u32 version : {2, 4}) {
    const std::array<u32, 4> clock{version, 5'005, 200, 5'005};
    request(accelerometer, kRange, 16);
    EXPECT_TRUE(is_true()) << version;
    EXPECT_EQ(accelerometer.set(kTimeBaseProperty, clock), IoStatus::ok);
    EXPECT_TRUE(is_true()) << version;
    request(accelerometer, kRange, 32);
    EXPECT_TRUE(is_true()) << version;
  }
}

// The chip only signals the time of the last sample in a batch.
TEST_P(InertialSensor, UsesANewTimeBaseWhileItMeasures) {
  request(accelerometer, kReportInterval, 10'000);
  session.run_for(soc::kSecond);
  constexpr std::array<u32, 4> kFastClock{4, 4'500, 200, 4'500};
  EXPECT_EQ(accelerometer.set(kTimeBaseProperty, kFastClock), IoStatus::ok);
  session.run_for(100 * soc::kMillisecond);
  accelerometer.reports.clear();
  session.run_for(soc::kSecond);
  std::vector<u64> distances;
  for (u64 i = 1; i < accelerometer.reports.size(); ++i)
    distances.push_back(accelerometer.reports[i].time - accelerometer.reports[i - 1].time);
  EXPECT_GT(std::ranges::count(distances, 9'000), 50);
}

// Samples that wait in the FIFO were measured with the previous range, or with an earlier one.
TEST_P(InertialSensor, MeasuresCorrectlyDuringChangesOfTheRange) {
  machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::walking, 10}});
  for (host::HubService* sensor : {&accelerometer, &gyroscope}) {
    request(*sensor, kLatency, 1'000'000);
    request(*sensor, kReportInterval, 5'000);
  }
  session.run_for(2 * soc::kSecond);
  for (host::HubService* sensor : {&accelerometer, &gyroscope}) sensor->reports.clear();
  struct Change {
    u32 acceleration, rotation;
    u64 milliseconds;  // until the next change
  };
  for (const Change& change : {Change{16, 1000, 200}, {32, 2000, 200}, {8, 250, 10}, {32, 2000, 1'200}}) {
    request(accelerometer, kRange, change.acceleration);
    request(gyroscope, kRange, change.rotation);
    session.run_for(change.milliseconds * soc::kMillisecond);
  }
  constexpr double kDegreesPerRadian = 180 / std::numbers::pi;
  EXPECT_LT(largest_error(accelerometer, [](const Wrist::Readings& felt) { return felt.acceleration; }),
            0.003);
  EXPECT_LT(
      largest_error(gyroscope, [](const Wrist::Readings& felt) { return kDegreesPerRadian * felt.rotation; }),
      0.2);
}

INSTANTIATE_TEST_SUITE_P(Chips, InertialSensor,
                         testing::Values(Chip::bmi284, Chip::bmi286, Chip::bmi284tc, Chip::bmi262,
                                         Chip::bmi282));

// While clients accept a long latency, samples wait in the chip's FIFO. They are lost if the FIFO is restarted then.
TEST(Gyroscope, DeliversEachSampleAlthoughTheLatencyChanges) {
  constexpr u32 kInterval = 5'000;
  for (const Chip chip : {Chip::bmi284, Chip::bmi284tc}) {
    Booted machine(chip);
    host::HubService& gyroscope = machine.driver.service("gyro");
    for (const auto& [key, value] :
         {std::pair(u32{kFilterEnabled}, 0u), {kIntervalCapped, 0u}, {kReportInterval, kInterval}})
      EXPECT_EQ(gyroscope.set(key, value), IoStatus::ok);
    u64 last = 0, gaps = 0;
    gyroscope.on_report = [&](const host::HubReport& report) {
      gaps += last && report.time != last + kInterval;
      last = report.time;
    };
    for (u32 i = 0; i < 5; ++i)
      for (const u32 latency : {200'000u, kInterval}) {
        EXPECT_EQ(gyroscope.set(kLatency, latency), IoStatus::ok);
        machine.session.run_for((200 + 7 * i) * soc::kMillisecond);
      }
    EXPECT_EQ(gaps, 0u);
  }
}

// At the highest rate, the accelerometer delivers each sample in two forms, filtered and unfiltered.
TEST(Orientation, IsReportedAtMostOnceForEachSample) {
  Booted machine(Chip::bmi284);
  host::HubService& orientation = machine.driver.service("simple_orientation");
  machine.board.start_movements({{Wrist::walking, 10}});
  EXPECT_EQ(machine.driver.service("accel").set(kReportInterval, u32{1'250}), IoStatus::ok);
  machine.session.run_for(10 * soc::kSecond);
  const auto& reports = orientation.reports;
  ASSERT_GT(reports.size(), 5u);
  for (u64 i = 1; i < reports.size(); ++i) EXPECT_GT(reports[i].time, reports[i - 1].time);
}

// The start of the chip calculates the lower bits of these registers. The others belong to the factory's calibration.
TEST(Bmi284tc, KeepsTheUpperBitsOfItsTemperatureCoefficients) {
  host::HubMachine machine("hubfw", {}, {.inertial = Chip::bmi284tc});
  const auto upper_bits = [&] {
    std::vector<int> bits;
    for (const u64 number : {0x122, 0x156, 0x18A})
      bits.push_back(Reader(machine.board.bmi284tc.register_contents().subspan(number)).read<u16>() >> 10);
    return bits;
  };
  const std::vector<int> before = upper_bits();
  machine.session.boot();
  EXPECT_EQ(upper_bits(), before);
}

// The self-test is used in production, and only works while no client uses the sensor.
TEST(Bmi284, MeasuresCorrectlyAfterASelfTest) {
  constexpr u32 kNobodyListens = 5, kGyroscopeAlone = 1, kAccelerometerByHand = 6;
  Booted machine(Chip::bmi284);
  host::HubService& accelerometer = machine.driver.service("accel");
  host::HubService& gyroscope = machine.driver.service("gyro");
  EXPECT_EQ(accelerometer.set(kReportInterval, u32{20'000}), IoStatus::ok);
  EXPECT_EQ(gyroscope.set(kTestMode, kGyroscopeAlone), IoStatus::exclusive_access);
  EXPECT_EQ(accelerometer.set(kTestMode, kNobodyListens), IoStatus::ok);
  for (const u32 test : {kGyroscopeAlone, kAccelerometerByHand}) {
    EXPECT_EQ(gyroscope.set(kTestMode, test), IoStatus::ok) << test;
    EXPECT_EQ(gyroscope.set(kTestMode, u32{0}), IoStatus::ok) << test;
  }
  auto& chip = static_cast<soc::Bmi284&>(*machine.board.imu);
  chip.gyroscope_is_sound = chip.accelerometer_is_sound = false;
  for (const u32 test : {kGyroscopeAlone, kAccelerometerByHand})
    EXPECT_EQ(gyroscope.set(kTestMode, test), IoStatus::device_error) << test;
  accelerometer.reports.clear();
  EXPECT_EQ(accelerometer.set(kTestMode, u32{0}), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  ASSERT_GT(accelerometer.reports.size(), 40u);
  const auto sample = Reader(accelerometer.reports.back().data).read<HMX_motion_sample>();
  EXPECT_NEAR(norm(soc::Vector{from_q16(sample.x), from_q16(sample.y), from_q16(sample.z)}), 1, 0.002);
}

TEST(Bmi262, PaddingInTheFifoDoesNotChangeTheTemperature) {
  Booted machine(Chip::bmi262);
  host::HubService& accelerometer = machine.driver.service("accel");
  EXPECT_EQ(accelerometer.set(kReportInterval, u32{10'000}), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  machine.board.bmi262.pads_fifo = true;
  accelerometer.reports.clear();
  machine.session.run_for(500 * soc::kMillisecond);
  ASSERT_FALSE(accelerometer.reports.empty());
  for (const host::HubReport& report : accelerometer.reports)
    EXPECT_EQ(from_q16(Reader(report.data).read<HMX_motion_sample>().temperature), 25);
}

// The chip measures every 5 ms for the accelerometer, and the gyroscope's driver skips every other sample. The host
// then reads the chip's interval as the gyroscope's report interval, and the interval of its reports, 10 ms, as the
// sample interval. With other chips, these properties have the meanings that their names suggest.
TEST(Bmi282, GyroscopeReportIntervalIsHalfItsSampleInterval) {
  Booted machine(Chip::bmi282);
  host::HubService& accelerometer = machine.driver.service("accel");
  host::HubService& gyroscope = machine.driver.service("gyro");
  EXPECT_EQ(accelerometer.set(kReportInterval, u32{5'000}), IoStatus::ok);
  EXPECT_EQ(gyroscope.set(kReportInterval, u32{10'000}), IoStatus::ok);
  EXPECT_EQ(Reader(gyroscope.get(kReportInterval).data).read<u32>(), 5'000u);
  EXPECT_EQ(Reader(gyroscope.get(kSampleInterval).data).read<u32>(), 10'000u);
  machine.session.run_for(soc::kSecond);
  EXPECT_NEAR(static_cast<double>(gyroscope.reports.size()), 100, 5);
}

TEST(InertialSensors, DiagnosticTextListsValuesOnSeparateLines) {
  using namespace std::string_literals;
  const std::string end_of_line = "\3"s, text = "\2"s;  // types of the items that form the text
  for (const auto& [chip, line] :
       {std::pair(Chip::bmi282, "power-mode="), {Chip::bmi284, "dc=["}, {Chip::bmi284tc, "dc=["}}) {
    Booted machine(chip);
    const auto items = machine.driver.service("accel").get(kFirstComponentCheckText).data;
    const std::string check(reinterpret_cast<const char*>(items.data()), items.size());
    EXPECT_NE(check.find(end_of_line + text + line), std::string::npos) << line;
    EXPECT_NE(check.find("]\0"s + end_of_line + text + "raw=["), std::string::npos) << line;
  }
}

TEST(SamplesOfAnHour, ArriveCompletelyWithTheirTimes) {
  constexpr u32 kInterval = 20'000, kOfChip = 10'000;
  Booted machine(Chip::bmi284);
  host::HubService& accelerometer = machine.driver.service("accel");
  for (const auto& [key, value] :
       {std::pair(u32{kIntervalCapped}, 0u), {kReportInterval, kInterval}, {kLatency, 320'000u}})
    EXPECT_EQ(accelerometer.set(key, value), IoStatus::ok);
  // The gyroscope would otherwise be switched on now and then, just to measure its bias.
  const Configuration alone{.proactive_estimation_pause = 0xFFFF};
  EXPECT_EQ(machine.driver.service("qvra").command(kMotionCommandCode, bytes_of(alone)).status, IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  u64 measured = 0, wrong = 0, last = accelerometer.reports.back().time;
  accelerometer.on_report = [&](const host::HubReport& report) {
    wrong += report.time != last + kInterval;
    last = report.time;
  };
  machine.board.imu->on_sample = [&](soc::Time now) { measured = now / soc::kMicrosecond; };
  machine.session.run_for(3600 * soc::kSecond);
  EXPECT_EQ(wrong, 0u);
  EXPECT_LE(measured - last, 320'000u);
  EXPECT_EQ((measured - last) % kOfChip, 0u);
}
}  // namespace
