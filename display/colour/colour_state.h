// The curves of a picture that is not in the display's usual colours. While such a picture is shown, the colour blocks take
// their tables from here.
#pragma once
#include "display/colour/curve_lut.h"

struct DisplayColorState {
  bool is_active = false;
  bool reaches_panel = false;           // the blocks behind the colour manager follow it, too
  bool ends_in_colour_manager = false;  // what follows neither scales nor encodes
  bool has_matrix = false;
  std::array<float, 15> matrix{};  // pre-offsets, coefficients row by row, post-offsets
  float contrast = 0;              // see with_contrast
  bool curves_without_toe = true;  // otherwise their dark end is stretched

  CurveDescriptor source;                    // of the picture, for the blender
  const CurveParams* destination = nullptr;  // of the light that it is to become there
  CurveDescriptor output;                    // for the panel
};

TransferCurve output_curve(const DisplayColorState& state, float scale);  // empty: there is none

// Which of them a stage is programmed with.
enum class StageCurve : u32 { blender = 2, encoding = 5, decoding = 6 };

// False, and nothing is written, if the state has no such curve.
bool program_curve_lut(const DisplayColorState& state, VelkoRegisterStream& stream, StageCurve stage,
                       const LutLayout& layout, float scale);
