// Devices of the neural engine controller that other images do not have.
#pragma once
#include "kernel/devices/device.h"
#include "kernel/memory/vm.h"

extern const RegisterWindow neural_scratch_registers, neural_doorbell_registers, neural_engine_registers,
    neural_timer_registers, neural_core_registers;
extern const u32 neural_doorbell_line, neural_engine_line, neural_debug_line;

inline Registers map_registers(RegisterWindow window) {
  KSQ_require(KSQ_dev_map_registers(&window));
  return window;
}

// Returns the physical address of a mapped register. Texts contain this address, because it does not depend on the
// mapping.
inline u64 physical_address(u64 address) {
  return KSQ_vm_virt_to_phys(reinterpret_cast<const void*>(address));
}
