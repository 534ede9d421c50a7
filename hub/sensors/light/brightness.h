// Decides when a change of the ambient light is reported to the display.
#pragma once
#include "common/brightness.h"

// Returns whether the difference between two brightness levels is visible.
bool is_visible_change(float from_level, float to_level);
