// The neural engine controller's devices, besides those that every image has.
#pragma once
#include "kernel/devices/window.h"

extern const RegisterWindow neural_scratch_registers;
