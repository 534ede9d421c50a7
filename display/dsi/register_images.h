// What the registers of the link hold for a display's timing and the link's settings.
#pragma once
#include <array>

#include "display/dsi/registers.h"
#include "display/dsi/settings.h"

template <u32 end>
class RegisterImage {
 public:
  constexpr u32& operator[](u32 offset) { return words_[offset / sizeof(u32)]; }
  constexpr u32 operator[](u32 offset) const { return words_[offset / sizeof(u32)]; }

 private:
  std::array<u32, end / sizeof(u32)> words_{};
};

struct DsiRegisters {
  RegisterImage<kDsiHostEnd> host;
  RegisterImage<kPhyEnd> phy;
};

// Some registers keep part of what they hold now.
DsiRegisters make_registers(const DisplayTiming& timing, const LinkSettings& settings,
                            const DsiRegisters& now);

u64 lane_rate(const LinkSettings& settings);  // bits per second
