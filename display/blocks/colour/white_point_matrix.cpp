#include "display/blocks/colour/white_point_matrix.h"

#include "display/library/log.h"

namespace GXV {
namespace {
constexpr u32 kFullBrightness = 0x1'0000;
}

void WPMatrixHandler::register_matrix_handler(MatrixHandler& handler) {
  if (handler.index() > 1) {
    log_error("GXV::%s: Config error: unsupported mat ilk (%d).\n", __func__, handler.index());
    return;
  }
  (handler.index() == 0 ? calibration_ : white_point_) = &handler;
  handler.add_listener(*this);
  changed();
}

void WPMatrixHandler::changed() {
  if (!white_point_ || !white_point_->is_active()) pipe_.white_luminance = kFullBrightness;
  has_changed_ = is_noticed_ = true;
  pipe_.request_kpe();
}

bool WPMatrixHandler::is_needed() const {
  if (is_colour_manager_last_stage()) return reference_->matrix.has_value();
  return has_scale() || has_calibration_matrix() || (white_point_ && white_point_->is_active());
}

const ColourMatrix& WPMatrixHandler::compute() {
  if (!std::exchange(has_changed_, false)) return matrix_;
  matrix_ = {};
  if (has_white_point_matrix()) {
    ISS_to_sRGB(pipe_.screen_space, matrix_);
    matrix_.append_conversion(white_point_->get());
    sRGB_to_ideal(pipe_.screen_space, matrix_);
  }
  if (has_calibration_matrix()) matrix_.append_conversion(calibration_->get());
  matrix_.normalize();
  if (has_white_point_matrix()) update_white_brightness();
  if (is_colour_manager_last_stage()) {
    if (reference_->matrix) {
      matrix_.append_conversion(*reference_->matrix);
      matrix_.normalize();
    }
    return matrix_;
  }
  if (has_scale()) matrix_.scale_rows(std::array<u64, 3>{*scale_, *scale_, *scale_}, {16, 16});
  return matrix_;
}

// Calculates the brightness of white after the correction, relative to uncorrected white. The loss caused by the
// panel's own calibration does not count.
void WPMatrixHandler::update_white_brightness() {
  ColourMatrix light = matrix_;
  if (has_calibration_matrix()) {
    ColourMatrix back;
    back.append_conversion(calibration_->get());
    if (back.invert()) light.append_conversion(back.record());
  }
  ISS_to_sRGB(pipe_.screen_space, light);
  constexpr auto fixed = [](double value) { return static_cast<s64>(value * kOne32); };
  // Only the first row is needed: it calculates the luminance in place of red.
  constexpr MatrixRecord kToLuminance{0, 0, 0, fixed(0.2126), fixed(0.7152), fixed(0.0722)};
  light.append_conversion(kToLuminance);
  constexpr FixedPointFormat k16_16{16, 16};
  const ColourMatrix::Words words = light.words(k16_16, k16_16, k16_16);
  if (const u32 luminance = words[3] + words[4] + words[5]) pipe_.white_luminance = luminance;
}

}  // namespace GXV
