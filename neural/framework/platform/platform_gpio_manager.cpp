#include "neural/framework/platform/platform_gpio_manager.h"

#include "neural/framework/platform/devices.h"

CPlatformGPIOManager::CPlatformGPIOManager() : registers_(map_registers(neural_scratch_registers)) {}
