#include "display/pipeline/panel/colour.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "display/blocks/colour/colour_manager.h"
#include "display/blocks/colour/white_point.h"
#include "display/colour/conversions.h"
#include "display/colour/primaries.h"
#include "display/library/log.h"

namespace GXV {
namespace {
enum MatrixLocation : u32 {
  kColourManager = 6,
  kWhitePointBlock = 7,
  kPrimaryMatrix = 8,
  kWhiteMatrix = 9,
  kPictureMatrix = 10
};
}

void PipeColourControl::did_boot(std::span<const u8> calibration) {
  colour_manager_.register_matrix_handler(matrices_.picture);
  white_point_.matrix().register_matrix_handler(matrices_.white);
  white_point_.matrix().register_matrix_handler(matrices_.primary);
  load_calibration(calibration);
}

MatrixHandler* PipeColourControl::handler(u32 location) {
  switch (location) {
    case kPrimaryMatrix: return &matrices_.primary;
    case kWhiteMatrix: return &matrices_.white;
    case kPictureMatrix: return &matrices_.picture;
    default: return nullptr;
  }
}

GXVStatus PipeColourControl::get_matrix(u32 location, MatrixRecord* matrix) {
  if (!matrix) return GXV_INVALID;
  if (location == kColourManager) {
    *matrix = colour_manager_.compute_matrix().record();
    return GXV_OK;
  }
  if (location == kWhitePointBlock) {
    *matrix = white_point_.get_matrix_fixed();
    return GXV_OK;
  }
  if (const MatrixHandler* const found = handler(location)) {
    *matrix = found->get();
    return GXV_OK;
  }
  log_error("GXV %s: location %d not readable\n", __func__, location);
  return GXV_INVALID;
}

GXVStatus PipeColourControl::set_matrix(u32 location, const MatrixBytes* matrix) {
  MatrixHandler* const found = handler(location);
  if (!found) {
    log_error("GXV %s: location %d not writeable\n", __func__, location);
    return GXV_INVALID;
  }
  if (matrix) found->set(std::bit_cast<MatrixRecord>(*matrix));
  return GXV_OK;
}

GXVStatus PipeColourControl::get_stage_matrix(MatrixRecord* matrix, u32 stage, u32) {
  enum : u32 { kWhiteStage = 1, kPictureStage = 2 };
  switch (stage) {
    case kWhiteStage: return get_matrix(kWhiteMatrix, matrix);
    case kPictureStage: return get_matrix(kPictureMatrix, matrix);
    default: return get_matrix(kColourManager, matrix);
  }
}

GXVStatus PipeColourControl::get_coefficients(u32 location, MatrixCoefficients* coefficients) {
  MatrixRecord matrix;
  const GXVStatus status = get_matrix(location, &matrix);
  if (status == GXV_OK && coefficients) std::copy_n(&matrix[3], coefficients->size(), coefficients->begin());
  return status;
}
GXVStatus PipeColourControl::set_coefficients(u32 location, const CoefficientBytes* coefficients) {
  if (!coefficients) return GXV_INVALID;
  MatrixRecord matrix{};
  std::memcpy(&matrix[3], coefficients->data(), coefficients->size());
  const auto bytes = std::bit_cast<MatrixBytes>(matrix);
  return set_matrix(location, &bytes);
}

GXVStatus PipeColourControl::set_compensation_enable(u32 index, u32 value) {
  enum { kPrimaryCalibration = 0, kTemperature = 1, kBacklight = 2, kWhitePoint = 5 };
  const bool on = value != 0;
  switch (index) {
    case kPrimaryCalibration: matrices_.primary.set_enabled(on); break;
    case kTemperature: panel_.temperature.set_enabled(on); break;
    case kBacklight: panel_.backlight.set_enabled(on); break;
    case kWhitePoint: matrices_.white.set_enabled(on); break;
    default: return GXV_UNSUPPORTED;
  }
  return GXV_OK;
}

GXVStatus PipeColourControl::set_p3_target_gamut(const std::array<float, 2>& white,
                                                 const std::array<float, 6>& primaries) {
  const auto& [red_x, red_y, green_x, green_y, blue_x, blue_y] = primaries;
  const Matrix3 target =
      rgb_to_xyz_matrix({{white[0], white[1]}, {red_x, red_y}, {green_x, green_y}, {blue_x, blue_y}});
  if (const double size = determinant(target); !std::isfinite(size) || size == 0) {
    log_error("Couldnt calculate P3->Tv matrix. \n");
    return GXV_ERROR;
  }
  const Matrix3 matrix = product(inverse(target), rgb_to_xyz_matrix(kDisplayP3));
  ConversionCoefficients conversion{};
  for (u32 i = 0; i < matrix.size(); ++i)
    conversion[3 + i] = static_cast<s32>(std::round(matrix[i] * 0x1p28));
  set_panel_conversion(conversion);
  colour_manager_.output_csc_method_changed();
  return GXV_OK;
}

}  // namespace GXV
