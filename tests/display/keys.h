// Commands of the test session "keys", which gives the host access to the keys of the system management controller.
// Each payload begins with a key. The answer is the controller's answer.
#pragma once
#include "common/types.h"

enum KeyCommand : u16 { kReadKey = 300, kWriteKey, kWriteReadKey };
