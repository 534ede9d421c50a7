// Log texts that the firmware sends to the host on the channel "TERMINAL". A message contains the text's address and
// length, and the kind of text as its argument. If the firmware crashes, it sends a report, whose first word is
// "Exception:", and then no longer answers. After a kAssertionText, only the sending task has stopped.
#pragma once
#include "common/types.h"

enum TextKind : u32 { kPrintText = 0, kDebugText = 1, kErrorText = 2, kAssertionText = 3, kLogText = 4 };
constexpr u32 kTextSize = 128;  // longer texts are cut
