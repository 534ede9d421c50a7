// The panel's white-point corrections: a table by brightness, of which the factory gives the panel's value and everybody
// else wants nits.
#pragma once
#include <span>

#include "display/brightness/oled_calibration.h"

enum WhitePointVersion : u32 { kByNits = 1, kByDBV = 3 };

// Words in the order of this processor: the version, then for each brightness the brightness and three words. False: it
// is no such table.
bool convert_white_points(u32 version, std::span<u32> words, const OledCalibration* calibration);
constexpr bool is_white_point_table(std::size_t words) { return words % 4 == 1; }
