// Data paths for haptics and audio output.
#pragma once
#include "common/io_status.h"

enum class KrovPath : u8 { haptic, haptic_debug, detent, audio };

IoStatus enable(KrovPath path, bool on);
// Returns whether the path had an underflow since it was enabled, or since the last call.
bool had_underflow(KrovPath path);
IoStatus enable_haptic_control(bool on);
