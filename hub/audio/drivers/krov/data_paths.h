// The ways of samples that sounds and haptics take.
#pragma once
#include "common/io_status.h"

enum class KrovPath : u8 { haptic, haptic_debug, detent, audio };

IoStatus enable(KrovPath path, bool on);
bool has_run_dry(KrovPath path);  // since it was enabled, or since the last time
IoStatus enable_haptic_control(bool on);
