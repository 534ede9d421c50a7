// The registers of the pixel compensation that are lost without power, and a copy of them that is not.
#pragma once
#include <array>

#include "display/blocks/dimming/record.h"
#include "display/pipeline/register_stream.h"

namespace GXV {

class CompensationRegisters {
 public:
  static constexpr u32 kControl = 0xB0004, kPanelSize = 0xB0014, kLowestGain = 0xB0028, kLuma = 0xB0400;
  static constexpr u32 kLumaWords = 224;

  void capture(const VelkoRegisterStream& stream);
  void restore(VelkoRegisterStream& stream) const;

  u32& operator[](u32 offset);
  std::span<const u32> luma() { return {&(*this)[kLuma], kLumaWords}; }

  // Fields of the host's record are some bits of a register each; the others stay.
  void apply(const PCCConfigRecord& record);
  void fill(PCCConfigRecord& record);

 private:
  std::array<u32, 523> words_{};
};

}  // namespace GXV
