// Log texts of the firmware on "TERMINAL". A message contains the text's address and length, and its kind as argument.
#pragma once
#include "common/types.h"

enum TextKind : u32 { kPrinted = 0, kDebugText = 1, kErrorText = 2, kAssertionText = 3, kLogged = 4 };
constexpr u32 kTextSize = 128;  // longer texts are cut
