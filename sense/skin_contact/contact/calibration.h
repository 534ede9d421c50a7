// The calibration "cal-FrBC" of the LEDs for skin contact, from the host. Empty until it is received.
#pragma once
#include "common/types.h"

alignas(float) extern u8 contact_calibration[728];
