// The firmware's texts on "TERMINAL": a message has the text's place, its length, and its kind as argument.
#pragma once
#include "common/types.h"

enum TextKind : u32 { kPrinted = 0, kDebugText = 1, kErrorText = 2, kAssertionText = 3, kLogged = 4 };
constexpr u32 kTextSize = 128;  // longer ones are cut
