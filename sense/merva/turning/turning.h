// What becomes of each frame: steps, a better rate, detents, an orientation.
#pragma once
#include "sense/merva/frame.h"

enum MervaStepMode : u32 { kMervaFollow = 1, kMervaDetect = 2 };

// The frame has its rate's index, and whether the crown is held.
void merva_rotation_step(const merva_frame* frame, u32 reports_angle, u32 mode, u32 detect_mode,
                         u32 rate_setting, u16 exposure);
void merva_rotation_reset();

// Keeps the pattern's contrast where it is best. In interrupt context.
void merva_auto_exposure(const merva_frame& frame, u16 exposure);
