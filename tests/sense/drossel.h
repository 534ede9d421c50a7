// Offsets of the words that drossel_image.cpp reports to drossel_test.cpp while it runs the beat-based heart-rate
// algorithm.
#pragma once
#include "common/types.h"

enum DrosselWord : u32 { kFramesBegin = 0x08, kFramesEnd = 0x10, kHeartRate = 0x18, kConfidence = 0x20 };
constexpr u32 kDrosselFrames = 8 * 300;  // five minutes
