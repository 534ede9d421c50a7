// The white-point corrections of the panel for each brightness. The factory's table uses the panel's own brightness
// values (DBV); all other tables use nits.
#pragma once
#include <span>

#include "display/brightness/oled_calibration.h"

enum WhitePointVersion : u32 { kWhitePointsByNits = 1, kWhitePointsByDbv = 3 };

// Converts the brightness values of a table to nits, in place. The first word of the table is the version. Each entry
// consists of the brightness and three other words, in native byte order. Returns false if the version is unknown.
bool convert_white_points(u32 version, std::span<u32> words, const OledCalibration* calibration);
constexpr bool is_white_point_table(std::size_t words) { return words % 4 == 1; }
