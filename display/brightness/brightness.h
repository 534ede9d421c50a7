// Sets the brightness of the panel.
#pragma once
#include <optional>

#include "common/types.h"

// These functions may wait for other services.

// Returns the panel's value for this brightness, or nothing if it is unknown. `picture_level` is the average level of
// the picture, from 0 to 1.
std::optional<u16> brightness_code(float nits, float picture_level);
void set_panel_brightness_code(u16 code);

// Set the brightness of panels that are not controlled by a brightness code.
void set_panel_nits(float nits);
void set_panel_current(u32 setting);
