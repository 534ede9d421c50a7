// The reports of the touch device that the firmware answers itself. All others are the controller's.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kTouchRequests;
u32 ask_touch_controller(std::span<u8> message, u32 length);  // their `otherwise`
void forget_test_settings();                                  // the controller begins anew
