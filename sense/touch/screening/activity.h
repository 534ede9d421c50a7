// How much of the glass is active, and what that means for touches.
#pragma once
#include "sense/touch/contacts/records.h"

// `level` counts over a while, `value` in this frame.
void watch_activity(u32 now, s32 level, s32 value, ScreeningRecord& record);
