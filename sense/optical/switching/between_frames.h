// Changes the modes and settings of the optical front end between two frames, when it may be programmed.
#pragma once
#include "common/types.h"

void optical_switches_begin(u32* flags);  // begins requested changes; `flags` belong to the next frame
void optical_adopt_settings();            // applies new settings of the host
