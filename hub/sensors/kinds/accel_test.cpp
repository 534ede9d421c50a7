// needs: hub/native hub/framework/services hub/framework/run_loops kernel/threads hub/sensors/base hub/sensors/kinds
#include "hub/sensors/kinds/accel.h"

#include <gtest/gtest.h>

#include "hub/framework/services/client.h"
#include "hub/framework/services/table.h"
#include "hub/native/framework.h"

namespace {
constexpr ChipSetting kIntervals[] = {{20000, 1}, {10000, 2}, {5000, 3}, {2500, 4}, {1250, 5}};
constexpr ChipSetting kRanges[] = {{8, 0}, {32, 1}};

class PlayedAccel final : public Accel {
 public:
  constexpr PlayedAccel() : Accel(controller_) {}

  IoStatus start(RunLoop& run_loop) override {
    setIntervals(kIntervals);
    setRangeTable(kRanges);
    timer_.init<&PlayedAccel::measure>(this);
    run_loop.addEventSource(timer_);
    return setDriverDefaults(8, 0, 1 << 16, 0);
  }
  IoStatus setEnabled(bool on) override { return on ? void() : timer_.stop(), IoStatus::ok; }
  IoStatus configureRate(u32 interval, u32, u32, u32) override {
    timer_.every(interval);
    notifyStateChange(interval, interval, kSingleSamples);
    return IoStatus::ok;
  }
  IoStatus applyFullScale(u32 range) override { return calibration_full_scale = range, IoStatus::ok; }
  IoStatus readRegisters(u32, std::span<std::byte>) override { return IoStatus::unsupported; }
  IoStatus writeRegisters(u32, Bytes) override { return IoStatus::unsupported; }

  Axes counts{1000, 0, -1000};

 private:
  void measure() { processSample(HMX_get_time(), 25 << 16, counts, true); }

  ControllerFor<AccelController, 18> controller_{*this, AccelController::kSelectableFilters};
  TimerRunLoopEventSource timer_{};
};
constinit PlayedAccel accel;

std::vector<NativeReport> reports_of(u16 type) {
  std::vector<NativeReport> found;
  for (const NativeReport& report : native_reports)
    if (report.header.type == type) found.push_back(report);
  return found;
}

// Services get samples as they are; the host's are filtered, and begin when the filter has seen enough.
TEST(Accel, DeliversSamplesTwice) {
  native_start_services();
  const auto request = [](u32 interval) {
    EXPECT_EQ(HMX_service_set_property(accel.record, kReportInterval, bytes_of(interval), accel.endpoint),
              IoStatus::ok);
  };
  request(10'000);
  native_run_for(305'000);
  request(0);
  native_run_for(20'000);
  const auto plain = reports_of(kInternalAccelerationSample), filtered = reports_of(kAccelerationSample);
  ASSERT_EQ(plain.size(), 31u);
  EXPECT_EQ(filtered.size(), 29u);
  for (u32 i = 0; i < plain.size(); ++i) {
    const auto sample = plain[i].as<HMX_motion_sample>();
    EXPECT_EQ(sample.x, 1 << 16);
    EXPECT_EQ(sample.z, -1 << 16);
    EXPECT_EQ(plain[i].header.time, plain[0].header.time + i * 10'000);
  }
  EXPECT_NEAR(from_q16(filtered.back().as<HMX_motion_sample>().x), 1, 0.01);
}
}  // namespace
SERVICE(bmi284_accelerometer, accel);
