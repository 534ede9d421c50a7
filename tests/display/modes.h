// An additional command of the management controller's session. It selects the run mode of the display pipe. The
// payload is a GXV::RunMode.
#pragma once
#include "common/types.h"

constexpr u16 kSetRunMode = 300;
