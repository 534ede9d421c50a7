// What a factory would measure of a simple panel: its supply reads 20 for each degree, 2 for each nit, and 1000 for the number
// of the picture, in white.
#pragma once
#include <vector>

#include "display/vsh/calibration.h"

namespace host {

constexpr u32 vsh_reading(u32 degrees, u32 nits, u32 picture) {
  return 20 * degrees + 2 * nits + 1000 * picture;
}

GXV::VshCalibration make_vsh_calibration();
std::vector<u8> seal(GXV::VshCalibration calibration);  // with its digest

}  // namespace host
