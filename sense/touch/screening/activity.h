// Measures how much of the glass is active, which affects the thresholds for touches.
#pragma once
#include "sense/touch/contacts/records.h"

// `level` is the activity over some time, `value` that of this frame.
void track_activity(u32 now, s32 level, s32 value, ScreeningRecord& record);
