// Probe words that the image of the beat-based heart-rate algorithm reports to its test.
#pragma once
#include "common/types.h"

enum DrosselWord : u32 { kFramesBegin = 0x08, kFramesEnd = 0x10, kHeartRate = 0x18, kConfidence = 0x20 };
constexpr u32 kDrosselFrames = 8 * 300;  // five minutes
