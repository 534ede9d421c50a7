#include "neural/framework/platform/devices.h"

#include "chip/neural.h"
#include "images/devices.h"

using namespace chip;

constinit Platform KSQ_dev_platform = make_platform(kNeuralWrapperAddress, kNeuralControlBlockAddress);
constinit const RegisterWindow neural_scratch_registers{kNeuralPlatformAddress + 0x50, 0x20};
constinit const RegisterWindow neural_doorbell_registers{kNeuralPlatformAddress + 0x8000, 0x4004};
constinit const RegisterWindow neural_engine_registers{kNeuralEngineAddress, kNeuralEngineRegistersSize};
constinit const RegisterWindow neural_timer_registers{kNeuralTimerAddress, kNeuralTimerSize};
constinit const RegisterWindow neural_core_registers{kNeuralPlatformAddress, 0x50};
constinit const u32 neural_doorbell_line = kNeuralDoorbellInterrupt,
                    neural_engine_line = kNeuralEngineInterrupt, neural_debug_line = kNeuralDebugInterrupt;
