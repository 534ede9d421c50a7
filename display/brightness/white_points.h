// The white-point corrections of the panel for each brightness. The factory's table uses the panel's own brightness
// values (DBV); all other tables use nits.
#pragma once
#include <span>

#include "display/brightness/oled_calibration.h"

enum WhitePointVersion : u32 { kByNits = 1, kByDBV = 3 };

// Converts a table in place. It consists of the version and, for each entry, the brightness and three words, in native
// byte order. Returns false if it is not such a table.
bool convert_white_points(u32 version, std::span<u32> words, const OledCalibration* calibration);
constexpr bool is_white_point_table(std::size_t words) { return words % 4 == 1; }
