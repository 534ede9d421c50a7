// The platform of an image without hardware of its own: just the core and its wrapper.
#include "kernel/power/platform.h"

#include "soc/memory_map.h"

namespace {
constexpr Platform platform() {
  Platform platform;
  platform.base = soc::map::kWrapper;
  platform.size = soc::map::kWrapperSize;
  platform.methods = kPlatformMethods;
  platform.cpu_physical_address = soc::map::kControlBlock;
  platform.io = {soc::map::kWrapper, soc::map::kWrapperSize};
  return platform;
}
}  // namespace

constinit Platform KSQ_dev_platform = platform();
