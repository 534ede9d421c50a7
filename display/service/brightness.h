// The panel's brightness, as people see it.
#pragma once
#include "common/types.h"

// Each waits for other services.

// False: there is no panel, or nobody knows what to tell it. The picture's average level is between 0 and 1.
bool show_brightness(float nits, float picture_level);

// Of panels that have no value for it
void set_panel_nits(float nits);
void set_panel_current(u32 setting);
