// The white-point corrections of the panel for each brightness. In the factory's table, the brightness is a value of
// the panel; in all other tables, it is in nits.
#pragma once
#include <span>

#include "display/brightness/oled_calibration.h"

enum WhitePointVersion : u32 { kByNits = 1, kByDBV = 3 };

// Converts a table in place. It consists of the version and, for each entry, the brightness and three words, in native
// byte order. Returns false if it is not such a table.
bool convert_white_points(u32 version, std::span<u32> words, const OledCalibration* calibration);
constexpr bool is_white_point_table(std::size_t words) { return words % 4 == 1; }
