// Makes factory data for an imaginary panel, whose supply voltage reads 20 per degree, 2 per nit and 1000 per picture
// number.
#pragma once
#include <vector>

#include "display/vsh/calibration.h"

namespace host {

constexpr u32 vsh_reading(u32 degrees, u32 nits, u32 picture) {
  return 20 * degrees + 2 * nits + 1000 * picture;
}

GXV::VshCalibration make_vsh_calibration();
std::vector<u8> seal(GXV::VshCalibration calibration);  // adds the digest

}  // namespace host
