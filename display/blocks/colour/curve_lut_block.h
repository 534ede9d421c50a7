// Some panels without a backlight have a filter that needs encoded colours. This block contains the table before the
// filter, which encodes the linear colours, and the table after it, which decodes the results. The settings of the boot
// loader are restored whenever the display is powered on.
#pragma once
#include <memory>

#include "display/block_base/block.h"

namespace GXV {

class UPBlock_CurveLUT final : public UPBlock {
 public:
  using UPBlock::UPBlock;

  bool did_boot() override;
  void mark_all_registers_dirty() override { needs_tables_ = true; }
  GXVStatus program_frame(const SwapRequest&, bool is_passthrough) override;
  bool is_ready(ActiveRegion& region) override;

 private:
  struct SavedTables {
    std::array<u32, 200> settings;
    std::vector<u32> encoding, decoding;
  };
  std::unique_ptr<SavedTables> tables_;  // null if the panel has no tables
  bool needs_tables_ = true;
};

}  // namespace GXV
