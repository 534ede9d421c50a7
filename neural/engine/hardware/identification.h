// Identifies the chip and its neural engine.
#pragma once
#include "common/types.h"

using eQtxVersionID = u32;  // 0 to 26

u32 ChipRevGet();
u32 ChipIDGet();  // in the format that the power control expects
eQtxVersionID QtxVersionGet();
