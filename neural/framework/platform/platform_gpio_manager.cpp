#include "neural/framework/platform/platform_gpio_manager.h"

#include "neural/framework/platform/devices.h"

CPlatformGPIOManager::CPlatformGPIOManager(const char* name, CObject* parent)
    : CObject(name, parent), registers_(map_registers(neural_scratch_registers)) {
  instance = this;
}

void CPlatformGPIOManager::Info(PrintFunction out) const {
  CObject::Info(out);
  out("  GPIO registers = %zu\n", std::size_t{neural_scratch_registers.size / sizeof(u32)});
  out("  base address = %p\n", reinterpret_cast<void*>(neural_scratch_registers.base));
}
