// The last unit of the display pipe: it multiplies each subpixel by a gain from maps in memory, and writes there how hard each
// one works in this frame.
#pragma once
#include "soc/core/core.h"
#include "soc/display/light.h"
#include "soc/storage.h"

namespace soc {

class BurnInUnit {
 public:
  BurnInUnit(const Storage& registers, const Core& core) : registers_(registers), core_(core) {}

  bool is_on() const { return control() != 0; }
  void pass(Image<Light>& picture) const;  // on its way to the panel

 private:
  u32 word(u64 offset) const { return static_cast<u32>(registers_.get(offset)); }
  u32 control() const { return word(0x9'0004) & 3; }
  std::vector<float> gains(u32 colour, u32 width, u32 height) const;
  void compensate(u32 colour, Image<Light>& picture) const;
  void count(u32 colour, const Image<Light>& picture) const;

  const Storage& registers_;
  const Core& core_;
};

}  // namespace soc
