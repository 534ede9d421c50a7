// needs: images/hubfw
// Continuous recording of sensor data for the host.
#include <gtest/gtest.h>

#include "host/hub/machine.h"
#include "host/hub/motion_reports.h"
#include "hub/motion/attitude/gyro_protocol.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/recording/commands.h"
#include "hub/motion/recording/delta_encoder.h"
#include "hub/sensors/kinds/pressure.h"
#include "hub/sensors/kinds/pressure_controller.h"

namespace {
using soc::kSecond;

TEST(SensorRecording, ArrivesAtTheRequestedRates) {
  host::HubMachine machine;
  machine.session.boot();
  machine.driver.start();
  host::HubService& motion = machine.driver.service("qvra");
  const auto send_command = [&](const auto& command) {
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(command)).status, IoStatus::ok);
  };
  const auto bytes_of_streams = [&] {
    std::map<u32, u32> bytes;
    for (const auto& piece : host::reports_of<RecordingReport>(motion)) bytes[piece.stream] += piece.length;
    motion.reports.clear();
    return bytes;
  };
  enum Stream { kAcceleration = 1, kTurning = 2, kPressure = 5 };

  EXPECT_EQ(machine.driver.service("pressure").set(kPressureCompensation, PressureCompensation{}),
            IoStatus::ok);
  send_command(GyroBiasFit{});
  send_command(RecordSensors{.accelerometer = 100, .gyroscope = 100, .pressure = 2});
  machine.session.run_for(5 * kSecond);
  auto bytes = bytes_of_streams();
  EXPECT_GE(bytes[kAcceleration], 982u);
  EXPECT_GE(bytes[kTurning], 981u);
  EXPECT_GE(bytes[kPressure], 988u);

  send_command(RecordSensors{.accelerometer = RecordSensors::kUnchanged, .gyroscope = 0, .pressure = 0});
  machine.session.run_for(5 * kSecond);
  bytes = bytes_of_streams();
  EXPECT_GE(bytes[kAcceleration], 982u);
  EXPECT_FALSE(bytes.contains(kTurning) || bytes.contains(kPressure));
}
}  // namespace
