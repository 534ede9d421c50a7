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

TEST(Accel, Works) {
  native_start_services();
  EXPECT_EQ(HMX_service_set_property(accel.record, kReportInterval, bytes_of(u32{10000}), accel.endpoint), IoStatus::ok);
  native_run_for(100'000);
  EXPECT_EQ(native_reports.size(), 10u);
  for (auto& report : native_reports) printf("%u %lu %d\n", report.header.type, report.header.time, report.as<HMX_motion_sample>().x);
}
}  // namespace
SERVICE(bmi284_accelerometer, accel);
