// Changes the modes and settings of the optical front end between two frames, when it may be programmed.
#pragma once
#include "common/types.h"

// Begins requested changes; adds FrameStatus bits for the next frame to `flags`.
void optical_begin_mode_switches(u32* flags);
void optical_apply_settings();  // applies new settings of the host
