// What the host knows about the lights that look at this watch's skin, "cal-FrBC". Empty until it has come.
#pragma once
#include "common/types.h"

alignas(float) extern u8 contact_calibration[728];
