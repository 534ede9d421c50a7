// The curves of the panel in the format of the hardware. There are two sets of curves, each with separate curves for
// both polarities of the pixels. The values have 15 bits; the hardware has separate tables for their upper and lower
// bytes.
#pragma once
#include "display/blocks/colour/calibration_stream.h"

namespace GXV {

void set_identity_curves(PanelResponseCurves& curves);

class PolarityLuts {
 public:
  static constexpr u32 kSetCount = 2, kPolarityCount = 2;
  static constexpr u32 kTableWordCount = 390;  // size of a table in words
  using Words = std::array<u32, 2 * kSetCount * kTableWordCount>;

  void set(u32 set, u32 polarity, const PanelResponseCurves& curves);
  void get(u32 set, u32 polarity, PanelResponseCurves& curves) const;
  void set_all_curves(const PanelResponseCurves& curves);

  const Words& words() const { return words_; }  // returns the words in the order of the registers

 private:
  struct BytePosition {  // position of an entry's byte
    u32 word, shift;
  };
  static BytePosition position(u32 set, u32 polarity, u32 channel, u32 entry);

  Words words_{};  // the upper bits of all sets, then their low bytes
};

}  // namespace GXV
