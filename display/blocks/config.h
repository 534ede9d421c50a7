// The pipe's global configuration: what the boot loader has set up comes back after every power-on.
#pragma once
#include "display/blocks/block.h"

namespace GXV {

class UPBlock_Config final : public UPBlock {
 public:
  static constexpr u32 kCaptured = 40;

  using UPBlock::UPBlock;

  void did_boot() override;
  void did_power_on() override;
  GXVStatus program_frame(const SwapRequest&) override;

 private:
  void restore(u32 first, u32 last);

  std::array<u32, kCaptured> captured_{};
  Property<u32> qos_debug_{pipe.properties, *this, 63, 0};
};

}  // namespace GXV
