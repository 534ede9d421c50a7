// Commands of the session "keys": each begins with a key of the management controller, and is answered as the
// controller does.
#pragma once
#include "common/types.h"

enum KeyCommand : u16 { kReadKey = 300, kWriteKey, kWriteReadKey };
