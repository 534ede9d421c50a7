#include "host/display/vsh_calibration.h"

namespace host {

using GXV::VshCalibration;

VshCalibration make_vsh_calibration() {
  constexpr u32 kDegrees[] = {40, 25, 10}, kNits[] = {1000, 800, 600, 500, 400, 300, 200, 100, 75, 50, 25};
  constexpr u32 kPercent = 100;
  VshCalibration calibration{.version = VshCalibration::kVersion,
                             .key = VshCalibration::kKey,
                             .unused0 = {},
                             .length = VshCalibration::kByteCount};
  for (u32 t = 0; t < std::size(kDegrees); ++t) calibration.temperatures[t] = kDegrees[t] << 8;
  for (u32 b = 0; b < std::size(kNits); ++b) {
    calibration.brightnesses[b] = kNits[b];
    for (u32 picture = 0; picture < VshCalibration::kPictureCount; ++picture) {
      calibration.scales[b][picture] = kPercent << 8;
      for (u32 t = 0; t < std::size(kDegrees); ++t)
        calibration.readings[t][b][picture] = expected_vsh_reading(kDegrees[t], kNits[b], picture);
    }
  }
  return calibration;
}

std::vector<u8> seal(VshCalibration calibration) {
  const auto* const bytes = reinterpret_cast<const u8*>(&calibration);
  calibration.digest = md5({{bytes, offsetof(VshCalibration, digest)}});
  return {bytes, bytes + sizeof calibration};
}

}  // namespace host
