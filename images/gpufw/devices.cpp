#include "images/devices.h"

#include "chip/gpu.h"

constinit Platform KSQ_dev_platform = platform_at(chip::kGpuWrapper, chip::kGpuControlBlock);
