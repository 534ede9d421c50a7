#include "kernel/native/hooks.h"

void (*native_pass_time)(u64 ticks);
void (*native_when_unmasked)();
bool (*native_await_interrupt)();
void (*native_after_handler)();
