// Self-tests of the chip: the gyroscope tests itself, the accelerometer is tested by deflecting its masses in both
// directions.
#include <cstdlib>

#include "common/durations.h"
#include "hub/framework/log.h"
#include "hub/framework/run_loops/pulse_monitor.h"
#include "hub/framework/sleep.h"
#include "hub/sensors/inertial/bmi284/bmi284.h"

using namespace bmi284;

namespace {
// Test modes. The gyroscope tests itself; the accelerometer is tested step by step by the driver.
constexpr u32 kGyroscopeBuiltInTest = 1, kAccelerometerDriverTest = 6;

using Deflection = std::array<s32, 3>;  // acceleration of each axis in thousandths of g
struct Limits {
  Deflection least, most;  // both limits are exclusive
};
constexpr Limits kForwardLimits{{2999, -6501, -6001}, {7001, 2001, -2999}};
constexpr Limits kBackwardLimits{{-7001, 1999, 2999}, {-2999, 6501, 6001}};
constexpr Limits kDifferenceLimits{{6499, -12001, -11501}, {13001, -5499, -6999}};

Deflection operator-(const Deflection& a, const Deflection& b) {
  return {a[0] - b[0], a[1] - b[1], a[2] - b[2]};
}
bool is_within(const Deflection& deflection, const Limits& limits) {
  for (u32 axis = 0; axis < deflection.size(); ++axis)
    if (deflection[axis] <= limits.least[axis] || deflection[axis] >= limits.most[axis]) return false;
  return true;
}
}  // namespace

IoStatus Bmi284::runSelfTest(u32 part, SensorTestMode, u32 to, Bytes) {
  const bool is_gyroscopes = part == HMXImuDriver::kGyroscope && to == kGyroscopeBuiltInTest;
  if (!is_gyroscopes && to == kGyroscopeBuiltInTest) return HMX_failure(IoStatus::unsupported);
  if (!is_gyroscopes && to != kAccelerometerDriverTest) return IoStatus::unsupported;
  if (enabled_) return HMX_failure(IoStatus::exclusive_access);
  HMX_pulse_monitor_pause();  // the test takes longer than a run loop may be blocked
  const IoStatus status = is_gyroscopes ? test_gyroscope() : test_accelerometer();
  HMX_pulse_monitor_resume();
  return status;
}

// Restarts the chip. The restart resets the chip's settings, so they are written again.
void Bmi284::restart() {
  constexpr s64 kBalance = 50, kRestartTime = 6 * kMillisecond;
  for (u32 part = 0; part < kPartCount; ++part) sensor(part).discard_until(HMX_get_time() + kBalance);
  write(kRestart, 1);
  HMX_sleep_us(kRestartTime);
  IoStatus status = write_fixed_settings();
  if (status == IoStatus::ok) status = registers_.restore();
  if (status != IoStatus::ok) ignore(HMX_failure(status));
}

IoStatus Bmi284::test_gyroscope() {
  constexpr int kTries = 100;
  HMX_log(kLogDebug, "Running Dunmar Gyro Auto Selftest...");
  if (const IoStatus status = setPartEnabled(HMXImuDriver::kGyroscope, true); status != IoStatus::ok)
    return status;
  HMX_sleep_ms(40);
  write(kSelfTest, kGyroscopeTest);
  SelfTest result;
  for (int i = 0; i < kTries && !result.done; ++i) {
    HMX_sleep_ms(1);
    result.word = read(kSelfTest);
  }
  HMX_log(kLogDebug, "Gyro selftest %s", !result.done ? "timeout" : result.passed ? "succeeded" : "failed");
  write(kSelfTest, kNoTest);
  ignore(setPartEnabled(HMXImuDriver::kGyroscope, false));
  restart();
  return !result.done ? IoStatus::timed_out : result.passed ? IoStatus::ok : IoStatus::device_error;
}

Deflection Bmi284::read_acceleration() {
  constexpr s32 kRange = 32'000;
  std::array<s16, 4> sample{};  // the first value is the temperature
  ignore(HMX_register_read(port_, kLatestSampleData, writable_bytes_of(sample)));
  Deflection deflection;
  for (u32 axis = 0; axis < deflection.size(); ++axis) deflection[axis] = sample[axis + 1] * kRange / 32768;
  return deflection;
}

Deflection Bmi284::measure_deflection(u16 test) {
  write(kSelfTest, test);
  HMX_sleep_ms(40);
  return read_acceleration();
}

IoStatus Bmi284::test_accelerometer() {
  constexpr u32 kSettleTime = 10 * kMillisecond;
  constexpr u16 kModeBits = 0xC00;
  const auto write_register_and_wait = [this](u32 number, u16 value) {
    write(number, value);
    HMX_sleep_us(kSettleTime);
  };
  const u16 decimation = registers_[kDecimation];
  write(kWatermark, 0);
  unlock(kUnlockKeys);
  write(kPage, kTrimPreparationPage);
  write_register_and_wait(kPower, 0x10);
  write_register_and_wait(bmi284::kAccelerometer, 0x10);
  write(kDecimation, decimation | 1 << 15);
  write(kDecimation, decimation | 1 << 15 | 3);
  write(bmi284::kAccelerometer, 0x10 | kModeBits);
  write(bmi284::kAccelerometer, 0x10);
  HMX_sleep_ms(9);

  const Deflection rest = read_acceleration();
  const Deflection one = measure_deflection(kPositiveDeflection) - rest,
                   other = measure_deflection(kNegativeDeflection) - rest, between = one - other;
  write(kSelfTest, kNoTest);

  write(kPower, 0x30);
  write(bmi284::kAccelerometer, 0x110);
  write(kDecimation, decimation);
  write(kPage, 0);
  write(kPower, 0);
  HMX_sleep_ms(50);
  restart();

  HMX_log(kLogDebug, "MAX_VALID (mg):  %d %d %d\n", one[0], one[1], one[2]);
  HMX_log(kLogDebug, "MIN_VALID (mg):  %d %d %d\n", other[0], other[1], other[2]);
  HMX_log(kLogDebug, "DELTA (mg):      %d %d %d\n", between[0], between[1], between[2]);
  const bool is_sound = is_within(one, kForwardLimits) && is_within(other, kBackwardLimits) &&
                        is_within(between, kDifferenceLimits);
  HMX_log(kLogDebug, "Accel manual test %s", is_sound ? "succeeded" : "failed");
  return is_sound ? IoStatus::ok : HMX_failure(IoStatus::device_error);
}
