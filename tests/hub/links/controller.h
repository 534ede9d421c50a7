#pragma once
#include "common/types.h"

// Commands of the played compass.
constexpr u32 kReadController = 32;  // u32 key, u32 length; answers when the management controller has
constexpr u32 kToldValue = 33;       // u32 property: what it was set to last
