#include "neural/framework/devices.h"

#include "images/devices.h"
#include "soc/neural/map.h"

using namespace soc::map;

constinit Platform KSQ_dev_platform = platform_at(kNeuralWrapper, kNeuralControlBlock);
constinit const RegisterWindow neural_scratch_registers{kNeuralPlatform + 0x50, 0x20};
