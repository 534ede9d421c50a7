// Brings a layer's colours into those that the blender takes: red, green and blue of the panel's gamut, encoded as sRGB.
#pragma once
#include "display/blocks/layer/registers.h"
#include "display/framebuffer/swap_request.h"
#include "display/pipeline/pixel_format.h"

namespace GXV {

// How much of its light a layer is to give, from whoever dims it.
struct ScaleSource {
  bool is_enabled = false;
  float factor = 1;
};

u32 select_csc(const HostSurface& surface,
               const PixelFormatDescriptor* format);  // to RGB; 0: it is RGB already

class LayerColours {
 public:
  void forget();  // the hardware has lost everything
  void set_scale_source(const ScaleSource* source) { source_ = source; }
  bool has_scale_source() const { return source_; }
  void program(const LayerRegisters& registers, const HostSurface& surface,
               const PixelFormatDescriptor& format);
  bool program_output_matrix(const LayerRegisters& registers,
                             const HostSurface& surface);  // false: none is needed

 private:
  static constexpr u32 kNothing = 31;

  u32 output_scale(const HostSurface& surface) const;
  bool program_conversion(const LayerRegisters& registers, u32 conversion);

  const ScaleSource* source_ = nullptr;
  u32 conversion_ = kNothing, gamut_ = kNothing, scale_ = 0;
  bool has_decoding_ = false, has_encoding_ = false;
};

}  // namespace GXV
