// Processes each frame of the crown's sensor: measures the crown's rotation in steps and selects the frame rate. From
// the steps, it derives detents, which the user feels, or how the watch is worn.
#pragma once
#include "sense/merva/frame.h"

enum MervaRotationMode : u32 { kMervaTrackTurns = 1, kMervaDetectTurn = 2 };

// `frame` must already contain the index of its rate, and whether the crown is held.
void merva_rotation_step(const merva_frame* frame, u32 reports_angle, u32 mode, u32 detect_mode,
                         u32 rate_setting, u16 exposure);
void merva_rotation_reset();

// Adjusts the exposure to keep the pixels' contrast at its optimum. Called in interrupt context.
void merva_auto_exposure(const merva_frame& frame, u16 exposure);
