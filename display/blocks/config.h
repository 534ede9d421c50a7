// The pipe's global configuration: what the boot loader has set up comes back after every power-on.
#pragma once
#include "display/blocks/block.h"

namespace GXV {

class UPBlock_Config final : public UPBlock {
 public:
  static constexpr u32 kCaptured = 40;

  using UPBlock::UPBlock;

  bool did_boot() override;
  bool did_power_on() override;
  GXVStatus program_frame(const SwapRequest&, bool is_passthrough) override;

 private:
  void restore(u32 first, u32 last);

  std::array<u32, kCaptured> captured_{};
  Property<RuntimeProperty::qosDebug> qos_debug_{pipe.properties, *this, 0};
};

}  // namespace GXV
