// Text for the crash dump, in a buffer that the host provides. Without a buffer, the text is discarded.
#pragma once
#include "dmashim/host_memory.h"

extern HostMemory dump_text;
[[gnu::format(printf, 1, 2)]] void dump_printf(const char* format, ...);
std::span<u8> finish_dump();  // returns the text; later output starts a new dump
