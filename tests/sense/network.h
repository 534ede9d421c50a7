// Probe words that the image of the heart-rate network reports to its test.
#pragma once
#include "common/types.h"

enum NetworkWord : u32 { kWrongSums = 0x08, kRunStarts = 0x10, kRunEnds = 0x18, kShareOfFirstRate = 0x20 };
