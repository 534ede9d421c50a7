// The registers of the pixel compensation. Some of them lose their settings without power, so this class keeps a copy.
#pragma once
#include <array>

#include "display/blocks/dimming/record.h"
#include "display/stream/register_stream.h"

namespace GXV {

class CompensationRegisters {
 public:
  static constexpr u32 kControlRegister = 0xB0004, kPanelSizeRegister = 0xB0014,
                       kLowestGainRegister = 0xB0028, kLumaTableRegister = 0xB0400;
  static constexpr u32 kLumaWordCount = 225;

  void capture(const VelkoRegisterStream& stream);
  void restore(VelkoRegisterStream& stream) const;

  u32& operator[](u32 offset);
  std::span<const u32> luma_table() { return {&(*this)[kLumaTableRegister], kLumaWordCount}; }

  // Each field of the host's record is a part of a register. The other bits keep their values.
  void apply_record(const PCCConfigRecord& record);
  void fill_record(PCCConfigRecord& record);

 private:
  std::array<u32, 523> words_{};
};

namespace compensation_registers {

using Control = WordRegister<CompensationRegisters::kControlRegister>;
union Status {
  static constexpr u32 offset = 0xB0008;
  u32 word = 0;
  Bit32<0> is_working;
};
using ClockGate = WordRegister<0xB000C>;
using Dimming = WordRegister<0xB001C>;
using Gain = WordRegister<0xB0020>;
using ModulationGain = WordRegister<0xB0024>;
using Contrast = WordRegister<0xB002C>;
union AppliedDimming {
  static constexpr u32 offset = 0xB0030;
  u32 word = 0;
  Field32<2, 18> ratio;
};
union Transition {
  static constexpr u32 offset = 0xB0034;
  u32 word = 0;
  Bit32<0> is_done;
};
union Reset {
  static constexpr u32 offset = 0xB0118;
  u32 word = 0;
  Bit32<0> is_under_way;
};
using CounterHoldControl = WordRegister<0xB3C00>;
using FrameCounter = WordRegister<0xB3C04>;

}  // namespace compensation_registers

}  // namespace GXV
