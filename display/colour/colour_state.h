// The curves of a picture whose signals are not sRGB. The colour blocks use these curves while such a picture is shown.
#pragma once
#include <array>
#include <optional>

#include "display/colour/curve_lut.h"

struct DisplayColorState {
  // Returns whether the blocks after the colour manager leave the picture unchanged.
  bool is_colour_manager_last_stage() const { return is_active && has_no_panel_stages; }

  bool is_active = false;
  float contrast = 0;  // part of the output range that is cut off to increase the contrast; 0: none
  bool curves_without_toe = true;  // if false, the curves get a toe: their dark end is stretched
  bool has_no_panel_stages = false;
  std::optional<std::array<float, 15>>
      matrix;  // for `has_no_panel_stages`: pre-offsets, coefficients by row, post-offsets

  CurveDescriptor source;  // converts the picture's signals for the blender
  // An optional power function that the blender applies to the result of `source`.
  const CurveParams* destination = nullptr;
  CurveDescriptor output;  // converts light for the panel
};

TransferCurve output_curve(const DisplayColorState& state, float scale);  // empty if `output` has no curve
double signal_for_light(const DisplayColorState& state, double light,
                        float scale);  // returns the signal that the blender converts to this light

// The stages of the pipe that need a curve, and the members of DisplayColorState that determine it:
//   blender   converts the picture's signals for the blender, with `source` and `destination`
//   encoding  converts light for the panel, with `output`
//   decoding  converts signals with a gamma of 1 / 2.2 to light
enum class CurveStage : u32 { blender = 2, encoding = 5, decoding = 6 };

// Returns false and writes nothing if there is no such curve.
bool program_curve_lut(const DisplayColorState& state, VelkoRegisterStream& stream, CurveStage stage,
                       const LutLayout& layout, float scale);
