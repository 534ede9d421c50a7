// Processes a frame, from the controller's packet to the reports for the host (tulvo_frame_process()).
#pragma once
#include <span>

#include "common/types.h"

constexpr u32 kFrameFlags = 1;  // flags for sending the frame's reports

// Images that the host sets for tests.
extern struct TestImages {
  u8 are_used;
  s16 values[2][48];  // position and force
} test_images;
