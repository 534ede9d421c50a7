// When a change of the light is worth telling the display.
#pragma once
#include "common/brightness.h"

// Whether somebody would see the difference.
bool is_visible_change(float from_level, float to_level);
