#include "images/devices.h"

#include "chip/gpu.h"

constinit Platform KSQ_dev_platform = make_platform(chip::kGpuWrapperAddress, chip::kGpuControlBlockAddress);
