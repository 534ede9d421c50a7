// Model of the display pipe's last unit, which compensates for burn-in. It multiplies each subpixel by a gain from maps
// in memory, and writes to memory how much each subpixel wears in this frame.
#pragma once
#include "soc/display/light.h"
#include "soc/display/panel_map.h"

namespace soc {

class BurnInUnit {
 public:
  BurnInUnit(const RegisterStorage& registers, const Core& core) : registers_(registers), core_(core) {}

  bool is_on() const { return control() != 0; }
  // Processes the part of the picture that is sent to the panel. The rest of the panel keeps the result of earlier
  // frames.
  void apply(Image<Light>& picture, const PanelRegion& part, bool is_partial) const;
  // Erases the previous frame's wear in one of the panel's `rows` rows. The hardware replaces it row by row, but the
  // model only knows the new values at the end of the frame.
  void erase_previous_wear(u32 row, u32 rows) const;

 private:
  u32 word(u64 offset) const { return static_cast<u32>(registers_.get(offset)); }
  u32 control() const { return word(0x9'0004) & 3; }
  void compensate(u32 colour, Image<Light>& picture, const PanelRegion& part, bool is_partial) const;
  void count(u32 colour, const Image<Light>& picture) const;
  std::span<std::byte> wear_buffer(u32 colour) const {
    return core_.memory(word(0x9'0830 + 4 * colour), word(0x9'083C + 4 * colour));
  }

  const RegisterStorage& registers_;
  const Core& core_;
};

}  // namespace soc
