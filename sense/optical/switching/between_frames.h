// Changes between two frames, when the front end may be programmed.
#pragma once
#include "common/types.h"

void optical_switches_begin(u32* flags);  // begins requested changes; `flags` belong to the next frame
void optical_adopt_settings();            // applies new settings of the host
