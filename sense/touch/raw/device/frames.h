// Processes a frame, from the controller's packet to the reports for the host (tulvo_frame_process()).
#pragma once
#include <span>

#include "common/types.h"

// Flags with which the reports about a frame are sent to the host; see comm_send_flags.
constexpr u32 kFrameSendFlags = 1;

// Images that the host sets for tests.
extern struct TestImages {
  u8 are_used;
  s16 values[2][48];  // position and force
} test_images;
