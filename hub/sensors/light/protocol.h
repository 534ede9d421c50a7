// Properties of the light sensor "als". To receive its samples, the host first sends the calibration; without it, the
// sensor reports nothing. The host then sets kReportInterval as a u16 in milliseconds. Values of another size are
// ignored, except 0, which switches the sensor off. The longest possible interval is 709 ms; the sensor also uses it if
// the host requests a longer one.
//
// A report contains 65,535 lux if the light was too bright for the duration of the measurement, which is the interval.
// Intervals of 43 to 100 ms are suitable for direct sunlight. The simulated chip only measures up to 10,000 lux at
// 700 ms, and up to 5,000 lux at 20 ms.
//
// A raised wrist starts the sensor for a second if it is off. If the host sends the interval 0 within the first 0.1
// seconds of this, the answer is IoStatus::error, but the sensor still stops at the end of the second.
//
// If the activity algorithms also use the sensor (KeepLightSensorOn in hub/motion/activity/commands.h), it keeps the
// host's last interval after the host has switched it off. For example, it still wakes the core 50 times a second if
// this interval was 20 ms. To avoid this, the host sets an interval of 200 ms before it sends 0.
#pragma once
#include "common/types.h"

enum LightProperty : u32 {
  kAllowedGains = 7,  // a bit for each allowed gain
  kLightRawMode = 10,
  kLightCalibration = 11,  // value: LightCalibration (lux.h)
  kGainControl = 13,
  kLightSensorVendor = 15,
  kLightSensorChipId = 17,
  kLightConstant30 = 30,
  kLightConstant46 = 46,
  kHostRequestedMode = 215,
  kUnknownLightSetting217 = 217,
  kFirstWordForHost = 218,
  kSecondWordForHost = 219,
  kLogLevel = 225,
  kLuxOverride = 239,  // value: LuxOverride::Record
};
