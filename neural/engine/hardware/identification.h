// Which neural engine this is.
#pragma once
#include "common/types.h"

using eQtxVersionID = u32;  // from 0 to 26

u32 ChipRevGet();
u32 ChipIDGet();  // as the power control wants it
eQtxVersionID QtxVersionGet();
