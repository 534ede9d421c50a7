#include "neural/framework/platform_gpio_manager.h"

#include "kernel/devices/device.h"
#include "neural/framework/devices.h"

CPlatformGPIOManager::CPlatformGPIOManager() : registers_(neural_scratch_registers) {
  KSQ_require(KSQ_dev_map_registers(&registers_));
}
