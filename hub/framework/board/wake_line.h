// The pin that keeps the board's chips awake: it is high while there is at least one request.
#pragma once
#include "common/types.h"

enum WakeLineUser : u32 { kHostHoldsWakeLine = 0, kGyroscopeHoldsWakeLine = 1 };

// Releases the pin. If only the image has restarted, it is still high if the previous run has not released it.
void HMX_board_wake_line_init();
void HMX_board_wake_line_request(u32 requester, bool on);
void HMX_board_wake_line_mask(u32* out);  // writes a mask of the users with a current request
