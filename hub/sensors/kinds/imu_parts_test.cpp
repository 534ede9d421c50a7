#include "hub/sensors/kinds/imu_parts.h"

#include "hub/framework/services/table.h"
#include "hub/native/sensors.h"

namespace {
constexpr ChipSetting kIntervals[] = {{10'000, 1}, {5'000, 2}, {1'250, 3}};

// Simulated driver of a chip with an accelerometer and a gyroscope.
class PlayedDriver final : public HMXImuDriver {
 public:
  IoStatus readIdentity() override { return IoStatus::ok; }
  IoStatus setPartEnabled(u32 part, bool on) override {
    is_on[part] = on;
    return IoStatus::ok;
  }
  IoStatus configureRates(u32 part, u32 interval, u32, u32 mode, u32 secondary) override;
  IoStatus getInterval(u32, u32&) override { return IoStatus::not_found; }
  IoStatus readChipState(u32, Writer&) override { return IoStatus::unsupported; }
  u32 scaleSample(u32, u32) override { return 0; }
  IoStatus setDataInterrupt(u32, bool) override { return IoStatus::ok; }
  IoStatus setRange(u32 part, u32 range) override {
    ranges[part] = range;
    return IoStatus::ok;
  }
  IoStatus getRange(u32 part, u32& range) override {
    range = ranges[part];
    return IoStatus::ok;
  }
  IoStatus rangeTable(u32, Writer& out) override { return HMX_reply_u32(out, 2000); }
  IoStatus setFilter(u32, u32) override { return IoStatus::unsupported; }
  IoStatus getFilter(u32, u32&) override { return IoStatus::unsupported; }
  IoStatus filterTable(u32, Writer&) override { return IoStatus::unsupported; }
  IoStatus setMode(u32, u32) override { return IoStatus::unsupported; }
  IoStatus getMode(u32, u32&) override { return IoStatus::unsupported; }
  IoStatus restoreRegisters(u32, bool) override { return IoStatus::ok; }
  IoStatus runSelfTest(u32, SensorTestMode, u32 to, Bytes) override {
    return to == 3 ? IoStatus::ok : IoStatus::unsupported;
  }
  bool canChangeOperatingMode(u32, u32) override { return false; }
  RegisterList registerDumpList() override { return {}; }
  void printStatus(u32, TaggedWriter&) override {}
  IoStatus readRegister(u32, std::span<std::byte>) override { return IoStatus::ok; }
  IoStatus writeRegister(u32, Bytes) override { return IoStatus::ok; }
  IoStatus getProperty(u32 key, Writer& out, Client) override {
    return key == kScaleFactors ? HMX_reply_u32(out, 77) : IoStatus::unsupported;
  }
  IoStatus setProperty(u32, Bytes, Client) override { return IoStatus::unsupported; }

  bool is_on[kPartCount]{};
  u32 ranges[kPartCount]{};
  std::array<u32, 3> asked[kPartCount]{};
};
constinit PlayedDriver driver, other_driver;
constinit ImuAccelPart accel(driver);
constinit ImuGyroPartWithController<ImuGyroController> gyro(driver, 1'250, 5'000);
constinit ImuGyroPartWithController<ImuGyroController> lost_gyro(other_driver, 0, 0);

IoStatus PlayedDriver::configureRates(u32 part, u32 interval, u32, u32 mode, u32 secondary) {
  asked[part] = {interval, mode, secondary};
  FervonSensor& sensor = part == kGyroscope ? static_cast<FervonSensor&>(gyro) : accel;
  sensor.notifyStateChange(interval, interval, kSingleSamples);
  return IoStatus::ok;
}

TEST(ImuParts, CallTheirDriverToAccessTheChip) {
  lost_gyro.detach();
  native_start_services();
  ASSERT_EQ(HMX_service_find(kSensorUsagePage, kGyroscopeUsage), gyro.record)
      << "that of the missing chip is left out";
  HMX_main_runloop.call([] {
    accel.set_interval_table(kIntervals);
    gyro.set_interval_table(kIntervals);
    EXPECT_EQ(gyro.setDriverDefaults(2000, 4000, 3'000), IoStatus::ok);
    gyro.calibration_full_scale = 2000;
  });
  EXPECT_EQ(driver.ranges[HMXImuDriver::kGyroscope], 2000u);
  EXPECT_EQ(gyro.convertSample({1, 0, 0}, 1), (Axes{4000, 0, 0}));

  const auto set = [](ServiceRecord* record, u32 key, u32 value) {
    return set_property(record, key, value, &driver);
  };
  EXPECT_EQ(set(gyro.record, kReportInterval, 100'000), IoStatus::ok);
  EXPECT_EQ(driver.asked[HMXImuDriver::kGyroscope], (std::array<u32, 3>{5'000, 1, 1'250}));
  EXPECT_TRUE(driver.is_on[HMXImuDriver::kGyroscope]);
  EXPECT_FALSE(driver.is_on[HMXImuDriver::kAccelerometer]);
  EXPECT_EQ(set(gyro.record, kReportInterval, 0), IoStatus::ok);
  EXPECT_FALSE(driver.is_on[HMXImuDriver::kGyroscope]);

  EXPECT_EQ(get_property(accel.record, kScaleFactors), 77u) << "the driver knows";
  EXPECT_EQ(get_property(accel.record, kLatencyLimit), 0u) << "the accelerometer knows";
  EXPECT_EQ(get_property<u64>(gyro.record, kGroupDelay), 3'000u);
  EXPECT_EQ(get_property(gyro.record, kRangeTable), 2000u);
  EXPECT_EQ(set(accel.record, kRange, 16), IoStatus::ok);
  EXPECT_EQ(driver.ranges[HMXImuDriver::kAccelerometer], 16u);
  EXPECT_EQ(set(accel.record, kTestMode, 3), IoStatus::ok) << "a self-test of the driver";
  EXPECT_EQ(set(accel.record, kTestMode, 0), IoStatus::ok);
  EXPECT_EQ(set(accel.record, kTestMode, 6), IoStatus::unsupported);
}

TEST(ImuParts, NotifyTheDriverWhenTheGyroscopeMustStayAwake) {
  native_start_services();
  static std::vector<bool> changes;
  gyro.set_power_hold_callback([](bool is_held) { changes.push_back(is_held); });
  for (const u32 on : {1, 2, 0, 0})
    EXPECT_EQ(set_property(gyro.record, kKeepAwake, on, &driver), IoStatus::ok);
  EXPECT_EQ(changes, (std::vector<bool>{true, false}));
}
}  // namespace
SERVICE(bmi284_accelerometer, accel);
SERVICE(bmi284_gyroscope, gyro);
SERVICE(bmi284tc_gyroscope, lost_gyro);
