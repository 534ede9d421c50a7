// The primary optical front end as the optical core knows it. The chips differ: each generation has a folder that defines
// this, and a handler that makes frames of what its chip delivers.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

enum class FrontEndState { off, idle, busy };
FrontEndState front_end_state();
bool front_end_takes_modes();                // not while its chip is of no use
bool front_end_is_direct();                  // the host decides what the chip does, not the algorithms
void front_end_switch_on();                  // for good
void front_end_wake();                       // its thread looks what others have asked for
extern const HidRequests kFrontEndRequests;  // with which it does so; then the common ones
