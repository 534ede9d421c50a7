// Converts the colours of a layer to those that the blender expects: RGB of the panel's colour space, encoded as sRGB.
#pragma once
#include "display/blocks/layer/registers.h"
#include "display/colour/matrix.h"
#include "display/surfaces/pixel_format.h"
#include "display/surfaces/swap_request.h"

namespace GXV {

// Returns the conversion to RGB. 0: the layer is already RGB.
u32 select_csc(const HostSurface& surface, const PixelFormatDescriptor* format);
// Creates the register values for a conversion. Returns false if no conversion is needed.
bool build_csc(u32 conversion, ColourMatrix::Words& words, FixedPointFormat offsets,
               FixedPointFormat coefficients);

class LayerColours {
 public:
  void invalidate_register_cache();  // called when the hardware has lost its settings
  // `dimming_factor` points to the layer's dimming factor: 1, or less while the layer is dimmed.
  void set_scale_source(const float* dimming_factor) { dimming_factor_ = dimming_factor; }
  bool has_new_dimming() const { return dimming_factor() != programmed_dimming_factor_; }
  void program(const LayerRegisters& registers, const HostSurface& surface,
               const PixelFormatDescriptor& format);
  void invalidate_output_matrix() { gamut_ = kUnknownConversion; }
  // Returns false if no matrix is needed.
  bool program_output_matrix(const LayerRegisters& registers, const HostSurface& surface);

 private:
  static constexpr u32 kUnknownConversion = 31;

  float dimming_factor() const { return dimming_factor_ ? *dimming_factor_ : 1; }
  u32 output_scale(const HostSurface& surface) const;
  bool program_conversion(const LayerRegisters& registers, u32 conversion);

  const float* dimming_factor_ = nullptr;
  float programmed_dimming_factor_ = 1;
  u32 conversion_ = kUnknownConversion, gamut_ = kUnknownConversion, scale_ = 0;
  bool has_decoding_ = false, has_encoding_ = false;
};

}  // namespace GXV
