#pragma once
#include <functional>

extern bool native_interrupts_enabled;
extern bool native_thread_context;

void native_run_handler(const std::function<void()>& handler);
