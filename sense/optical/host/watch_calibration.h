// Factory calibrations of this watch's LEDs from the host, for the front end. Empty until they are received.
#pragma once
#include "common/types.h"

alignas(float) extern u8 optical_power_calibration[272], optical_light_calibration[828];
