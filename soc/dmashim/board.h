// The five shims of the DMA shim coprocessor, and the blocks around them.
#pragma once
#include "soc/chip.h"
#include "soc/shim.h"

namespace soc {

struct ShimBoard {
  static constexpr u32 kShimCount = 5;

  // The host tells the firmware all addresses and interrupt lines, so they can be chosen freely.
  static constexpr u64 address(u32 shim) { return 0x2'3000'0000 + shim * Shim::kRegisterWindowSize; }
  static constexpr Shim::InterruptLines interrupt_lines(u32 shim) {
    const u32 first = InterruptController::specifier(InterruptController::LineType::external, 3 * shim);
    return {first, first + 1, first + 2};
  }
  static constexpr u64 kFabricAddress = 0x2'3100'0000, kAlwaysOnPowerAddress = 0x2'3200'0000,
                       kBlockSize = 0x1000;
  static constexpr bool is_always_on(u32 shim) { return shim >= 3; }

  explicit ShimBoard(Chip& chip) {
    for (u32 i = 0; i < kShimCount; ++i) {
      Shim& shim = shims.emplace_back(
          chip, interrupt_lines(i),
          is_always_on(i) ? Shim::kAlwaysOnInterruptGroupOffset : Shim::kInterruptGroupOffset);
      chip.core.add_device(address(i), Shim::kRegisterWindowSize, shim);
    }
    chip.core.add_device(kFabricAddress, kBlockSize, fabric);
    chip.core.add_device(kAlwaysOnPowerAddress, kBlockSize, power);
    chip.on_power_down = [this] { power_off(); };
  }

  void power_off() {  // called when the core loses its power
    for (u32 i = 0; !is_always_on(i); ++i) shims[i].power_off();
    fabric.clear();
  }

  std::deque<Shim> shims;
  RegisterStorage fabric, power;
};

}  // namespace soc
