// The curves of a picture whose signals do not follow sRGB's. While such a picture is shown, the colour blocks take their tables
// from here.
#pragma once
#include <array>
#include <optional>

#include "display/colour/curve_lut.h"

struct DisplayColorState {
  // What follows the colour manager neither scales nor encodes.
  bool ends_in_colour_manager() const { return is_active && has_no_panel_stages; }

  bool is_active = false;
  float contrast = 0;              // see with_contrast
  bool curves_without_toe = true;  // otherwise their dark end is stretched
  bool has_no_panel_stages = false;
  std::optional<std::array<float, 15>>
      matrix;  // applied then: pre-offsets, coefficients by row, post-offsets

  CurveDescriptor source;                    // of the picture's signals, for the blender
  const CurveParams* destination = nullptr;  // a power of that light, if it is to become another one there
  CurveDescriptor output;                    // for the panel
};

TransferCurve output_curve(const DisplayColorState& state, float scale);  // empty: there is none
double source_signal(const DisplayColorState& state, double light,
                     float scale);  // that the blender makes light of

// Which of them a stage is programmed with. Decoding is for signals of a plain gamma curve of 1 / 2.2.
enum class StageCurve : u32 { blender = 2, encoding = 5, decoding = 6 };

// False, and nothing is written, if the state has no such curve.
bool program_curve_lut(const DisplayColorState& state, VelkoRegisterStream& stream, StageCurve stage,
                       const LutLayout& layout, float scale);
