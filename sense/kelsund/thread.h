// The thread "kls", which handles the frames of the kelsund chip.
#pragma once

bool kelsund_start_thread(void (*step)());  // `step` waits for a frame and handles it
