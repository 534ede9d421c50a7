// What the session of the management controller does here besides; the payload is a GXV::RunMode.
#pragma once
#include "common/types.h"

constexpr u16 kSetRunMode = 300;
