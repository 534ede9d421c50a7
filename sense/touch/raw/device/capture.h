// Frames are recorded and played back: the host gets them as they come, or sends some of its own.
#pragma once
#include <span>

#include "sense/platform/interfaces/hid_message.h"

enum CaptureState : u8 { kNoCapture, kCapturing, kStreaming };
extern u8 capture_state;

void forget_capture();  // the controller begins anew
u32 control_capture(std::span<u8> message, u32 length);
