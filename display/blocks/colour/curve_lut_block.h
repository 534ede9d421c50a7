// Tables that some panels without a backlight have: light is encoded for what follows, and decoded again. What the boot
// loader has set up comes back after every power-on.
#pragma once
#include <memory>

#include "display/block_base/block.h"

namespace GXV {

class UPBlock_CurveLUT final : public UPBlock {
 public:
  using UPBlock::UPBlock;

  bool did_boot() override;
  void require_full_program() override { needs_tables_ = true; }
  GXVStatus program_frame(const SwapRequest&, bool is_passthrough) override;
  bool is_ready(ActiveRegion& region) override;

 private:
  struct Tables {
    std::array<u32, 200> settings;
    std::vector<u32> encoding, decoding;
  };
  std::unique_ptr<Tables> tables_;  // null: the panel has none
  bool needs_tables_ = true;
};

}  // namespace GXV
