// One thread. When it blocks, the test plays the rest of the world, which must wake it.
#pragma once
#include <functional>

#include "common/types.h"

extern std::function<void()>
    native_while_blocked;    // without it, or without a wake-up, blocking stops the test
extern u32 native_priority;  // of the thread
