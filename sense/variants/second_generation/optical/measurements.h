// The measurements that the front end can make: each has its place in one of the chip's resources, and its lamp. A pattern
// is the list of those that are made together, one in each slot.
#pragma once
#include <span>

#include "common/types.h"

u32 hal_res(u32 measurement);    // unknown ones stop the image
u32 hal_tslot(u32 measurement);  // likewise
u32 hal_lamp(u32 measurement);

constexpr u32 kHeartPatterns = 11, kSkinPatterns = 4;
std::span<const u8> hal_pattern(u32 resource, u32 pattern);  // none: nothing is measured so

// A sample's code says what it measures, and with which half of the photodiodes.
constexpr u16 half_code(u32 measurement, u32 half) { return static_cast<u16>(2 * measurement + half); }
