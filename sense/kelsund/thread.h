// The thread "kls", which lives on the frames of the chip.
#pragma once

bool kelsund_start_thread(void (*step)());  // which waits for a frame and makes the most of it
