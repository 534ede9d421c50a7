// One of the pipes that each fetch a layer from memory, rotate it, scale it and convert its colours. Copies the
// registers when the frame begins. `place` is the offset of the pipe's registers.
#pragma once
#include "soc/core/core.h"
#include "soc/display/colour_registers.h"
#include "soc/display/surface_reader.h"

namespace soc {

class LayerPipe {
 public:
  // `is_partial`: the frame only updates a part of the panel.
  LayerPipe(const Storage& registers, u64 place, bool is_partial);

  bool is_on() const { return is_on_; }
  s32 left() const { return static_cast<s16>(destination_.x); }  // relative to the updated part of the panel
  s32 top() const { return static_cast<s16>(destination_.y); }
  u32 width() const { return destination_.width; }
  u32 height() const { return destination_.height; }

  Image<Pixel> fetch(const Core& core) const;  // returns the layer in the size that it has on the panel

 private:
  struct Area {
    u32 x, y, width, height;
  };
  // Weights of the surrounding elements, by distance, then by phase.
  using Weights = std::array<float, 32 * 9>;
  struct Axis {
    u32 step;  // step in the source, with 20 fraction bits
    Weights weights, alpha;
    bool expands_alpha;  // alpha is expanded from a constant that replaces the first element
    s64 start = 0;       // offset in the part of the source that is read
    bool keeps() const;
  };
  struct Plane {
    u32 start, end;
    u32 header_start, header_end;  // only for compressed planes
    SurfacePlaneReader::Layout layout;
    Area source;
    Axis across, down;
  };
  void take_part(const Storage& registers, u64 place);
  static Area area(const Storage& registers, u64 origin, u64 size);
  static Weights weights(const Storage& registers, u64 table, u32 plane);

  Image<Pixel> read(const Core& core, u32 plane) const;
  Image<Pixel> scale(const Image<Pixel>& source, const Plane& plane) const;
  Light convert(const Light& colour) const;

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
