// What the host knows about this watch's lights: as they were measured in the factory, for the front end to make sense of.
// Empty until it has come.
#pragma once
#include "common/types.h"

alignas(float) extern u8 optical_power_calibration[272], optical_light_calibration[828];
