// The colour matrices of the pipe: those that the host sets, and what the blocks make of them.
#pragma once
#include "display/colour/matrix_handler.h"
#include "display/protocol/colour_record.h"
#include "display/protocol/status.h"

class PanelCompensation;

namespace GXV {

class UPBlock_ColorManager;
class UPBlock_WPC_UC;

struct ColourMatrices {
  MatrixHandler primary{0};  // which the factory has measured
  MatrixHandler white{1}, picture{2};
};

class PipeColour {
 public:
  PipeColour(ColourMatrices& matrices, UPBlock_ColorManager& colour_manager, UPBlock_WPC_UC& white_point,
             PanelCompensation& panel)
      : matrices_(matrices), colour_manager_(colour_manager), white_point_(white_point), panel_(panel) {}

  void did_boot(std::span<const u8> calibration);  // the blocks follow the matrices from now on

  // A place is the stage that a matrix is for.
  GXVStatus get_matrix(u32 location, MatrixRecord* matrix);
  GXVStatus set_matrix(u32 location, const MatrixBytes* matrix);
  GXVStatus get_stage_matrix(MatrixRecord* matrix, u32 stage, u32);  // by the host's numbers for some places
  GXVStatus get_coefficients(u32 location, MatrixCoefficients* coefficients);
  GXVStatus set_coefficients(u32 location, const CoefficientBytes* coefficients);  // and no offsets
  GXVStatus set_compensation_enable(u32 index, u32 value);

  bool load_calibration(std::span<const u8> data) { return matrices_.primary.load_calibration(data); }

  // Where the colours of a television go that has other primaries than the pipe's Display P3: red, green, blue.
  GXVStatus set_p3_target_gamut(const std::array<float, 2>& white, const std::array<float, 6>& primaries);

 private:
  MatrixHandler* handler(u32 location);

  ColourMatrices& matrices_;
  UPBlock_ColorManager& colour_manager_;
  UPBlock_WPC_UC& white_point_;
  PanelCompensation& panel_;
};

}  // namespace GXV
