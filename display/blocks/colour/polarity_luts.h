// The panel's own curves as the hardware keeps them: 15 bits a value, in one table for the low byte and one for the rest, two
// sets of them, and in each a table for either polarity of the pixels.
#pragma once
#include "display/blocks/colour/calibration_stream.h"

namespace GXV {

void make_identity(PanelCurves& curves);

class PolarityLuts {
 public:
  static constexpr u32 kSets = 2, kPolarities = 2;
  static constexpr u32 kTable = 390;  // words
  using Words = std::array<u32, 2 * kSets * kTable>;

  void set(u32 set, u32 polarity, const PanelCurves& curves);
  void get(u32 set, u32 polarity, PanelCurves& curves) const;
  void set_all(const PanelCurves& curves);

  const Words& words() const { return words_; }  // as the registers have them

 private:
  struct Place {  // of an entry's byte
    u32 word, shift;
  };
  static Place place(u32 set, u32 polarity, u32 channel, u32 entry);

  Words words_{};  // high parts by set, then low ones
};

}  // namespace GXV
