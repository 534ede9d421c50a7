// The thread "kls", which handles the chip's frames.
#pragma once

bool kelsund_start_thread(void (*step)());  // `step` waits for a frame and handles it
