// The colour matrices of the pipe: those that the host sets, and what the blocks make of them.
#pragma once
#include "display/colour/matrix_handler.h"
#include "display/protocol/colour_record.h"
#include "display/protocol/status.h"

namespace GXV {

class UPBlock_ColorManager;

class PipeColour {
 public:
  explicit PipeColour(UPBlock_ColorManager& colour_manager) : colour_manager_(colour_manager) {}

  void did_boot(std::span<const u8> calibration);  // the blocks follow the matrices from now on

  // A place is the stage that a matrix is for.
  GXVStatus get_matrix(u32 location, MatrixRecord* matrix);
  GXVStatus set_matrix(u32 location, const MatrixBytes* matrix);
  GXVStatus get_stage_matrix(MatrixRecord* matrix, u32 stage, u32);  // by the host's numbers for some places
  GXVStatus get_coefficients(u32 location, MatrixCoefficients* coefficients);
  GXVStatus set_coefficients(u32 location, const CoefficientBytes* coefficients);  // and no offsets
  GXVStatus set_compensation_enable(u32 index, u32 value);

  bool load_calibration(std::span<const u8> data) { return primary_.load_calibration(data); }

  // Where the colours of a television go that has other primaries than the pipe's Display P3: red, green, blue.
  GXVStatus set_p3_target_gamut(const std::array<float, 2>& white, const std::array<float, 6>& primaries);

 private:
  MatrixHandler* handler(u32 location);

  UPBlock_ColorManager& colour_manager_;
  MatrixHandler primary_{0};  // which the factory has measured
  MatrixHandler white_{1}, picture_{2};
};

}  // namespace GXV
