// Buffers for the display's hardware in unit tests: they come from the heap, and tests find them by the address that the
// hardware is told.
#pragma once
// needs: display/native/io_memory.cpp
#include <span>

#include "common/types.h"

std::span<u8> native_io_memory(u32 device_address);  // throws if there is none
