#include "sense/optical/host/watch_calibration.h"

alignas(float) u8 optical_power_calibration[272], optical_light_calibration[828];
