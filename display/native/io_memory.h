// Buffers for the display's hardware in unit tests. They are allocated on the heap. Tests find them by the address that
// is written to the hardware.
#pragma once
// needs: display/native/io_memory.cpp
#include <span>

#include "common/types.h"

std::span<u8> native_io_memory(u32 device_address);  // throws if there is no buffer at this address
