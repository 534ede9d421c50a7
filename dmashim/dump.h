// Text for the crash dump, written into a buffer that the host provides. Without one it is dropped.
#pragma once
#include "dmashim/host_memory.h"

extern HostMemory dump_text;
[[gnu::format(printf, 1, 2)]] void dump_printf(const char* format, ...);
std::span<u8> complete_dump();  // with all that was printed; whatever comes later starts a new one
