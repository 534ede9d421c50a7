// The pin that keeps the chips of this board awake: it is high while anybody asks for that.
#pragma once
#include "common/types.h"

enum WakeLineUser : u32 { kHostsWakeLine = 0, kGyroscopesWakeLine = 1 };

void HMX_board_wake_line_request(u32 requester, bool on);
void HMX_board_wake_line_mask(u32* out);  // a bit for each requester
