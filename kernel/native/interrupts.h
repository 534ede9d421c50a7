#pragma once

extern bool native_interrupts_enabled;
extern bool native_thread_context;
