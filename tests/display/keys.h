// Commands of the test session "keys". Each payload begins with a key of the management controller, and the answer is
// the controller's.
#pragma once
#include "common/types.h"

enum KeyCommand : u16 { kReadKey = 300, kWriteKey, kWriteReadKey };
