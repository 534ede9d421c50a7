// The board's primary optical front end, and the functions that control it.
#pragma once
#include "sense/variants/first_generation/orvane/front_end.h"

extern OrvaneFrontEnd orvane_pri;

CommStatus orvane_pri_request_start();  // fails if the chip is off
CommStatus orvane_pri_request_stop();
void orvane_pri_reset();  // restarts a chip that no longer works

void orvane_pri_defaults_load();
// Writes changed settings to the chip: now or, while it measures, between two frames.
CommStatus orvane_pri_apply();
CommStatus orvane_pri_reg_read(u16* out, u32 page, u32 start, u32 count);
CommStatus orvane_pri_power_set(u32 on);

CommStatus orvane_pri_lockout_release(u32 mode);  // see OrvaneSaturation::release_lockout()
void orvane_pri_lockout_mode_set(u32 mode);       // an OrvaneSaturation::LockoutMode
