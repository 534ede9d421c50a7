// What the crown is watched for.
#pragma once
#include "sense/merva/settings.h"

u32 merva_set_run_state(u32 state);  // 1: it can't be
u32 merva_set_auto_exposure(u32 on);
u32 merva_frame_hook_select(u32 on);
void merva_chip_recover();  // from whatever has happened to it; what runs goes on

// Turns are followed once the host has handed over what it knows of the sensor.
extern bool merva_is_calibrated;
