// The calibration for ReflectedLightComparison: the brightness of the LEDs that it compares, and the sensitivity of the
// photodiodes to them.
#pragma once
#include "common/types.h"

// Returns the photodiode's sensitivity to the light of the measurement's LED; 0: not calibrated.
float quolla_get_kDCE_hw_cal_led_idx(u32 measurement, u32 photodiode);
float led_brightness(u32 measurement,
                     u32 gain);  // returns the brightness of the measurement's LED at this gain
