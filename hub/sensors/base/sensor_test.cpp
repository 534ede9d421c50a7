// needs: hub/native hub/framework/services hub/framework/run_loops kernel/threads hub/sensors/base
#include "hub/sensors/base/sensor.h"

#include <gtest/gtest.h>

#include "hub/framework/services/table.h"
#include "hub/native/framework.h"

namespace {
constexpr ChipSetting kTable[] = {{2'000'000, 0}, {20000, 1}, {10000, 2}, {5000, 3}, {2500, 4}, {1250, 5}};

// A chip that measures as often as it is told.
class PlayedSensor final : public FervonSensor {
 public:
  constexpr PlayedSensor() : FervonSensor(controller_) {}

  IoStatus start(RunLoop& run_loop) override {
    setDeviceInfo(7, "nobody", "nothing", "1");
    setIntervals(kTable);
    initPipeline(sizeof(SensorReport));
    timer_.init<&PlayedSensor::measure>(this);
    run_loop.addEventSource(timer_);
    return IoStatus::ok;
  }
  void systemReady(RunLoop& main) override {
    ignore(initReporting("accel"));
    FervonSensor::systemReady(main);
  }

  IoStatus setEnabled(bool on) override { return is_on = on, IoStatus::ok; }
  IoStatus configureRate(u32 interval, u32 latency, u32, u32) override {
    asked_latency = latency;
    timer_.every(interval);
    notifyStateChange(interval, interval, kSingleSamples);
    return IoStatus::ok;
  }
  IoStatus readRegisters(u32, std::span<std::byte>) override { return IoStatus::unsupported; }
  IoStatus writeRegisters(u32, Bytes) override { return IoStatus::unsupported; }

  bool is_on = false;
  u32 asked_latency = 0;

 private:
  void measure() {
    const u64 now = HMX_get_time();
    if (shouldEmit(now)) controller_.deliverReport({kSensorData, now, sample_counter(), 1}, false, 0);
  }

  ControllerFor<SensorController, 3> controller_{*this};
  TimerRunLoopEventSource timer_{};
};
constinit PlayedSensor sensor;

TEST(Sensor, Works) {
  native_start_services();
  const u32 interval = 10000;
  ASSERT_EQ(HMX_service_set_property(sensor.record, kReportInterval, bytes_of(interval), sensor.endpoint),
            IoStatus::ok);
  native_run_for(105'000);
  EXPECT_EQ(native_reports.size(), 10u);
}
}  // namespace
SERVICE(bmi284_accelerometer, sensor);
