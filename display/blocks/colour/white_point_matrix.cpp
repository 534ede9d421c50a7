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
  constexpr std::array kToXyz{0.4124, 0.3576, 0.1805, 0.2126, 0.7152, 0.0722, 0.0193, 0.1192, 0.9505};
  light.append_conversion(kToXyz);
  const s32 luminance = (light.coefficient(1, 0) + light.coefficient(1, 1) + light.coefficient(1, 2)) >> 8;
  if (luminance) pipe_.white_luminance = static_cast<u32>(luminance);
}

}  // namespace GXV
