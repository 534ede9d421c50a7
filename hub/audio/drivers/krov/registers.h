// Register windows of the audio processor: its memory, which includes its control registers, and the registers around
// it.
#pragma once
#include "hub/audio/drivers/windows.h"

namespace krov {
constexpr SoCBusHandler kMemory(AudioWindow::krov_memory),
    kControlRegisters(AudioWindow::krov_memory, 0xF0'0000), kWrapperRegisters(AudioWindow::krov_wrapper);
}  // namespace krov
