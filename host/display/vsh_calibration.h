// Creates calibration data of the factory for the supply voltage VSH of a simulated panel. They contain the measured
// value for each temperature, brightness and picture, which is calculated by `expected_vsh_reading`.
#pragma once
#include <vector>

#include "display/vsh/calibration.h"

namespace host {

constexpr u32 expected_vsh_reading(u32 degrees, u32 nits, u32 picture) {
  return 20 * degrees + 2 * nits + 1000 * picture;
}

GXV::VshCalibration make_vsh_calibration();
std::vector<u8> seal(GXV::VshCalibration calibration);  // returns the calibration data with their digest

}  // namespace host
