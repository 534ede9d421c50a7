// The colour matrices of the pipe, which are set by the host and applied by the blocks.
#pragma once
#include "display/colour/matrix_handler.h"
#include "display/protocol/colour_record.h"
#include "display/protocol/status.h"

class PanelCompensation;

namespace GXV {

class UPBlock_ColorManager;
class UPBlock_WPC_UC;

struct ColourMatrices {
  MatrixHandler primary{0};  // measured at the factory
  MatrixHandler white{1}, picture{2};
};

class PipeColourControl {
 public:
  PipeColourControl(ColourMatrices& matrices, UPBlock_ColorManager& colour_manager,
                    UPBlock_WPC_UC& white_point, PanelCompensation& panel)
      : matrices_(matrices), colour_manager_(colour_manager), white_point_(white_point), panel_(panel) {}

  // Called once; from then on, the blocks follow changes of the matrices.
  void did_boot(std::span<const u8> calibration);

  // `location` is the processing stage that the matrix belongs to.
  GXVStatus get_matrix(u32 location, MatrixRecord* matrix);
  GXVStatus set_matrix(u32 location, const MatrixBytes* matrix);
  // Returns the matrix of the white point (`stage` 1), of the picture (2), or of the colour manager (all other values).
  // The other functions select the same matrices by `location`, with other numbers.
  GXVStatus get_stage_matrix(MatrixRecord* matrix, u32 stage, u32);
  GXVStatus get_coefficients(u32 location, MatrixCoefficients* coefficients);
  // Sets the coefficients of a matrix and resets its offsets.
  GXVStatus set_coefficients(u32 location, const CoefficientBytes* coefficients);
  GXVStatus set_compensation_enable(u32 index, u32 value);

  bool load_calibration(std::span<const u8> data) { return matrices_.primary.load_calibration(data); }

  // Sets the primaries (red, green, blue) and the white point of a television whose colours differ from the pipe's
  // Display P3.
  GXVStatus set_p3_target_gamut(const std::array<float, 2>& white, const std::array<float, 6>& primaries);

 private:
  MatrixHandler* handler(u32 location);

  ColourMatrices& matrices_;
  UPBlock_ColorManager& colour_manager_;
  UPBlock_WPC_UC& white_point_;
  PanelCompensation& panel_;
};

}  // namespace GXV
