// How bright the compared lights of this watch are, and how well its photodiodes see them.
#pragma once
#include "common/types.h"

// Of a measurement's lamp, for each photodiode; 0: nobody has measured it.
float quolla_get_kDCE_hw_cal_led_idx(u32 measurement, u32 photodiode);
float lamp_model(u32 measurement, u32 gain);  // at this gain
