// Keeps a copy of two tables of the ABG hardware, which only the boot loader provides. The tables are written again
// after each power-on, unless the host has disabled this hardware.
#pragma once
#include <memory>

#include "display/block_base/block.h"

namespace GXV {

class UPBlock_ABG final : public UPBlock {
 public:
  using UPBlock::UPBlock;

  bool did_boot() override;
  void did_stop() override;
  void mark_all_registers_dirty() override;
  GXVStatus program_frame(const SwapRequest&, bool is_passthrough) override;
  bool is_ready(ActiveRegion&) override;
  GXVStatus on_property_changed(RuntimeProperty id, bool is_new) override;

 private:
  union Control {
    static constexpr u32 offset = 0xA0004;
    u32 word = 0;
    Bit32<0> enabled;
  };
  struct SavedTables {
    u32 control;
    std::array<u32, 108> small_table;
    std::array<u32, 3072> large_table;
  };
  bool is_available() const { return !pipe.is_bypassed && !pipe.is_headless && tables_; }

  std::unique_ptr<SavedTables> tables_;
  Property<RuntimeProperty::enableABG> is_requested_{pipe.properties, *this, false};
  bool is_enabled_ = false;
  bool needs_tables_ = true;
};

}  // namespace GXV
