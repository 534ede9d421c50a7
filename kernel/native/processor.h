// Runs the kernel's real threads in unit tests, on one simulated processor. If no thread can run, time advances to the
// next timer call.
#pragma once
// needs: kernel/scheduler kernel/threads
#include <functional>

#include "kernel/threads/thread.h"

// Turns the test into a thread with this priority, and starts the thread that frees ended threads
// (kernel/threads/terminator.h). Further calls have no effect.
constexpr u32 kTestThreadPriority = 5;
void native_start_threads();

// Creates a thread. A thread with a higher priority than the test runs immediately, until it waits or ends.
_ksq_thread* native_start_thread(u32 priority, std::function<void()> body);

// Calls the handler as an interrupt of the current thread.
void native_run_as_interrupt(const std::function<void()>& handler);
