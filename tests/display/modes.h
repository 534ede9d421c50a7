// An additional command of the management controller's session; the payload is a GXV::RunMode.
#pragma once
#include "common/types.h"

constexpr u16 kSetRunMode = 300;
