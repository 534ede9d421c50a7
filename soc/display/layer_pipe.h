// One of the pipes that each fetch a layer from memory, turn it, scale it and convert its colours, as its registers were
// when the frame began. The registers lie behind `place`.
#pragma once
#include "soc/core/core.h"
#include "soc/display/colour_registers.h"
#include "soc/display/surface_reader.h"

namespace soc {

class LayerPipe {
 public:
  LayerPipe(const Storage& registers, u64 place, bool is_partial);  // for a part of the panel

  bool is_on() const { return is_on_; }
  s32 left() const { return static_cast<s16>(destination_.x); }  // in the part that is updated
  s32 top() const { return static_cast<s16>(destination_.y); }
  u32 width() const { return destination_.width; }
  u32 height() const { return destination_.height; }

  Image<Pixel> fetch(const Core& core) const;  // as large as its place on the panel

 private:
  struct Area {
    u32 x, y, width, height;
  };
  using Weights = std::array<float, 32 * 9>;  // of what lies around: by distance, then by phase
  struct Axis {
    u32 step;  // in the source, 20 fraction bits
    Weights weights, alpha;
    bool expands_alpha;  // from a constant that stands in for the first element
    s64 start = 0;       // in what is read
    bool keeps() const;
  };
  struct Plane {
    u32 start, end;
    u32 header_start, header_end;  // of a compressed one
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
