// The way of a frame, from the controller's packet to what the host hears of it (tulvo_frame_process()).
#pragma once
#include <span>

#include "common/types.h"

constexpr u32 kFrameFlags = 1;  // with which its reports are sent

// Set by the host, for tests.
extern struct TestImages {
  u8 are_used;
  s16 values[2][48];  // position and force
} test_images;
