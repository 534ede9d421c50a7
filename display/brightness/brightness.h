// The panel's brightness, as people see it.
#pragma once
#include <optional>

#include "common/types.h"

// Each waits for other services.

// The panel's own value for it; none: nobody knows one. The picture's average level is between 0 and 1.
std::optional<u16> brightness_code(float nits, float picture_level);
void show_brightness_code(u16 code);

// Of panels that have no value for it
void set_panel_nits(float nits);
void set_panel_current(u32 setting);
