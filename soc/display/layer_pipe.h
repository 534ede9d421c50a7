// Model of one of the display pipe's planes, which fetch a layer from memory, rotate and scale it, and convert its
// colours. The constructor copies the plane's registers when the frame begins. `base` is their offset.
#pragma once
#include "soc/core/core.h"
#include "soc/display/colour_registers.h"
#include "soc/display/surface_reader.h"

namespace soc {

class LayerPipe {
 public:
  // `is_partial` is true if the frame only updates a part of the panel.
  LayerPipe(const RegisterStorage& registers, u64 base, bool is_partial);

  bool is_on() const { return is_on_; }
  s32 left() const { return static_cast<s16>(destination_.x); }  // relative to the updated part of the panel
  s32 top() const { return static_cast<s16>(destination_.y); }
  u32 width() const { return destination_.width; }
  u32 height() const { return destination_.height; }

  Image<Pixel> read_image(const Core& core) const;  // returns the layer as it appears on the panel

 private:
  struct Area {
    u32 x, y, width, height;
  };
  // Weights of the source pixels around a displayed pixel. The index is tap * phases + phase.
  using Weights = std::array<float, 32 * 9>;
  struct AxisScaling {
    u32 step;  // number of source pixels for each displayed pixel, with 20 fractional bits
    Weights weights, alpha;
    // Whether the first tap of the alpha filter reads a constant instead of a source pixel.
    bool expands_alpha;
    s64 start = 0;  // start position within the part of the source that is read
    bool is_identity() const;
  };
  struct Plane {
    u32 start, end;
    u32 header_start, header_end;  // only used for compressed planes
    SurfacePlaneReader::Layout layout;
    Area source;
    AxisScaling across, down;
  };
  void crop_to_partial_area(const RegisterStorage& registers, u64 base);
  static Area read_area(const RegisterStorage& registers, u64 origin, u64 size);
  static Weights read_weights(const RegisterStorage& registers, u64 table, u32 plane);

  Image<Pixel> read(const Core& core, u32 plane) const;
  Image<Pixel> scale(const Image<Pixel>& source, const Plane& plane) const;
  Light convert_colour(const Light& colour) const;

  bool is_on_ = false, is_unscaled_ = false;
  SurfaceFormat format_;
  Area destination_{};
  Plane planes_[2]{};

  struct {
    bool converts = false, decodes = false, changes_gamut = false, encodes = false;
    MatrixStage conversion, gamut;
    CurveTables decoding, encoding;
  } colours_;
};

}  // namespace soc
