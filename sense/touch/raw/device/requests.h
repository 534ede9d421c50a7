// The host's requests to the touch device. The firmware answers some of them itself, and passes the others to the touch
// controller.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kTouchRequests;
// Answers all requests that are not in kTouchRequests.
u32 forward_to_controller(std::span<u8> message, u32 length);
void reset_test_settings();  // call when the controller has restarted
