// Records and plays back frames: the host receives each frame, or sends frames to be processed.
#pragma once
#include <span>

#include "sense/platform/interfaces/hid_message.h"

enum CaptureState : u8 { kNoCapture, kCapturing, kStreaming };
extern u8 capture_state;

void reset_capture();  // call when the controller has restarted
u32 handle_capture_command(std::span<u8> message, u32 length);
