#include "images/devices.h"

#include "soc/gpu/map.h"

constinit Platform KSQ_dev_platform = platform_at(soc::map::kGpuWrapper, soc::map::kGpuControlBlock);
