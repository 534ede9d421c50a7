// Simulates a single thread. When it blocks, the function that the test has stored in `native_while_blocked` is called,
// and must wake it.
#pragma once
#include <functional>

#include "common/types.h"

extern std::function<void()>
    native_while_blocked;    // if it is not set or does not wake the thread, blocking stops the test
extern u32 native_priority;  // priority of the simulated thread
