// Register windows of the audio processor: its memory, which includes its control registers, and the registers around
// it.
#pragma once
#include "hub/audio/drivers/windows.h"

namespace krov {
constexpr SoCBusHandler kMemory(AudioRegisterWindow::krov_memory),
    kControlRegisters(AudioRegisterWindow::krov_memory, 0xF0'0000),
    kWrapperRegisters(AudioRegisterWindow::krov_wrapper);
}  // namespace krov
