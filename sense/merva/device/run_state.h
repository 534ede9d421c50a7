// Selects what the crown's sensor is used for.
#pragma once
#include "sense/merva/settings.h"

u32 merva_set_run_state(u32 state);  // returns 1 if the state is not possible
u32 merva_set_auto_exposure(u32 on);
u32 merva_frame_hook_select(u32 on);
void merva_chip_recover();  // restarts the chip after any fault and continues its current task

// Whether the host has sent the sensor's calibration. Turns are only detected after that.
extern bool merva_is_calibrated;
