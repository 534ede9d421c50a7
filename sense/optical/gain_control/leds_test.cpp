#include "sense/optical/gain_control/leds.h"

#include <gtest/gtest.h>

#include <cstring>

#include "sense/optical/host/watch_calibration.h"

namespace {
TEST(LedBrightness, FollowsTheCalibratedCurveOfTheMeasurementsLed) {
  constexpr float kReferenceCurrent = 19.656f;  // in mA; the curve of a usual LED has the value 1 here
  struct {
    u8 magic = 0xA5, version = 5;
    u16 size = sizeof optical_light_calibration;
    float cubic[13] = {}, square[13] = {}, linear[13] = {}, constant[13] = {};
  } calibration;
  calibration.linear[9] = 2 / kReferenceCurrent;
  calibration.linear[5] = 0.5f / kReferenceCurrent;
  std::memcpy(optical_light_calibration, &calibration, sizeof calibration);
  constexpr u32 kCurrent = 100, kMeasurementOfLed9 = 1, kMeasurementOfLed5 = 5;
  EXPECT_NEAR(quolla_get_hw_cal_led_idx(kCurrent, kMeasurementOfLed9), 2 * kCurrent, 0.01);
  EXPECT_NEAR(quolla_get_hw_cal_led_idx(kCurrent, kMeasurementOfLed5), kCurrent / 2, 0.01);
}
}  // namespace
