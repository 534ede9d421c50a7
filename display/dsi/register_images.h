// Calculates the registers of the link from the timing of the display and the settings of the link.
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
  RegisterImage<kDsiRegistersSize> host;
  RegisterImage<kPhyRegistersSize> phy;
};

// Returns the register values for these settings. `now` contains the current values, because some bits must not change.
DsiRegisters make_registers(const DisplayTiming& timing, const LinkSettings& settings,
                            const DsiRegisters& now);

u64 lane_rate(const LinkSettings& settings);  // returns the number of bits per second on each lane
