// The reports of the touch device that the firmware answers itself. All others go to the controller.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kTouchRequests;
// Answers all requests that are not in kTouchRequests.
u32 ask_touch_controller(std::span<u8> message, u32 length);
void forget_test_settings();  // call when the controller has restarted
