// The ways of samples between memory and the audio processor: each has a FIFO, a port of the processor's DMA with the same
// number, and a bit by which its firmware knows that it is wanted.
#pragma once
#include "common/io_status.h"

enum class KrovPath : u8 { haptic, haptic_debug, detent, audio };

IoStatus enable(KrovPath path, bool on);
bool has_run_dry(KrovPath path);  // since it was enabled, or since the last time
IoStatus enable_haptic_control(bool on);
