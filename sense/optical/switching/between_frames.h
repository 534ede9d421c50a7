// What happens between two frames, when the front end may be programmed.
#pragma once
#include "common/types.h"

void optical_switches_begin(u32* flags);  // those that were asked for; the flags are the next frame's
void optical_adopt_settings();            // the host's
