// Clocks and power domains that a client needs together, in the order in which they are switched on. If a block cannot
// be switched off, the next enable(false) tries again.
#pragma once
#include <array>

#include "hub/audio/drivers/clocks.h"

template <u64 count>
class RequiredClocks {
 public:
  // Blocks whose setting names a source clock are configured before they are switched on.
  constexpr explicit RequiredClocks(const std::array<ClockSetup, count>& blocks) : blocks_(blocks) {}

  IoStatus enable(bool on) {
    return switch_used_parts_in_order(uses_, on, [this](u64 i, bool on) {
      const ClockSetup& block = blocks_[i];
      if (on && block.setting.source != ClockBlockId::none)
        if (const IoStatus status = configure(block); status != IoStatus::ok) return status;
      return ::enable(block.clock, on);
    });
  }

 private:
  const std::array<ClockSetup, count> blocks_;
  std::array<UseFlag, count> uses_{};
};
