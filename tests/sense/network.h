// Offsets of the words that network_image.cpp reports to network_test.cpp while it runs the heart-rate network.
#pragma once
#include "common/types.h"

enum NetworkWord : u32 { kWrongSums = 0x08, kRunStarts = 0x10, kRunEnd = 0x18, kSumOfShares = 0x20 };
