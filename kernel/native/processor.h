// The kernel's real threads in unit tests, on one processor: it switches when the scheduler wants it and, when nobody
// can run, lets time pass until the next timer call.
#pragma once
// needs: kernel/scheduler kernel/threads
#include <functional>

#include "kernel/threads/thread.h"

// The test becomes a thread of this priority, and the terminator is started. Further calls do nothing.
constexpr u32 kTestPriority = 5;
void native_start_threads();

// Creates a thread. One above the test runs at once, until it waits or ends.
_ksq_thread* native_start_thread(u32 priority, std::function<void()> body);

void native_interrupt(const std::function<void()>& handler);  // strikes the calling thread
