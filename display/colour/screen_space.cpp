#include "display/colour/screen_space.h"

#include <utility>

#include "display/library/log.h"

namespace {
constexpr std::array kP3ToSrgb{1.2249401808, -0.2249401808, 0.0,           -0.0420569554, 1.0420569181,
                               0.0,          -0.0196375549, -0.0786360428, 1.0982736349};
constexpr std::array kSrgbToP3{0.8224619627, 0.1775380373, 0.0,          0.0331941992, 0.9668058157,
                               0.0,          0.0170826316, 0.0723974407, 0.9105199575};

void apply_conversion(ScreenColourSpace space, ColourMatrix& matrix,
                      const std::array<double, 9>& coefficients, const char* name, bool& has_logged) {
  if (space == kDisplayP3Space) matrix.append_conversion(coefficients);
  if (space == kUnknownSpace && !std::exchange(has_logged, true))
    log_error("GXV %s: Could not determine ideal screen space; assuming sRGB\n", name);
}
}  // namespace

void ISS_to_sRGB(ScreenColourSpace space, ColourMatrix& matrix) {
  static constinit bool has_logged = false;
  apply_conversion(space, matrix, kP3ToSrgb, __func__, has_logged);
}

void sRGB_to_ideal(ScreenColourSpace space, ColourMatrix& matrix) {
  static constinit bool has_logged = false;
  apply_conversion(space, matrix, kSrgbToP3, __func__, has_logged);
}
