// Data paths for haptics and audio output.
#pragma once
#include "common/io_status.h"

enum class KrovPath : u8 { haptic, haptic_debug, detent, audio };

IoStatus enable(KrovPath path, bool on);
bool has_run_dry(KrovPath path);  // since the path was enabled, or since the last call
IoStatus enable_haptic_control(bool on);
