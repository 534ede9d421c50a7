// Registers of the power controller and of the GPU's power estimator.
#pragma once
#include "gpu/hardware/gpu.h"

inline RegisterWindow power_controller() { return gpu_register_window(kPowerControllerWindow); }

union PerformanceControl {
  static constexpr u32 offset = 0x1000, kRequestBit = 1 << 4;
  u32 word = 0;
  Field32<0, 3> state;
  Bit32<4> is_changing;
  Field32<0, 4> answer;  // the new state, once it is reached
};

using EnergyCounter = WordRegister<0x10DB0>;
using AdditionalEnergyCounter = WordRegister<0x10DB8>;
