// Dithering hides the steps between the panel's shades. It uses pseudo-random sequences that continue from line to
// line. So that a part of the panel can be updated alone, the block stores the state of each sequence at every fourth
// line.
#pragma once
#include <vector>

#include "display/block_base/block.h"

namespace GXV {

// A generator of pseudo-random numbers, whose state has 19 bits, and the values that are derived from these numbers.
class DitherSequence {
 public:
  struct State {
    u32 sequence;
    u8 phase, value;
    bool is_repeated;
  };
  // Returns the state at every fourth line of a panel. `sequence` is the first state of the generator.
  static std::vector<State> table(u32 sequence, u32 period, u32 width, u32 height);
};

class UPBlock_Dither_v3 final : public UPBlock {
 public:
  using UPBlock::UPBlock;

  bool did_boot() override;
  void mark_all_registers_dirty() override;
  GXVStatus program_frame(const SwapRequest&, bool is_passthrough) override;
  bool is_ready(ActiveRegion& region) override;
  GXVStatus program_active_region(const ActiveRegion& region) override;
  u32 read_status() override;

  void set_size(u32 width, u32 height);
  u32 read_out_depth() const;  // returns the colour depth of the panel in bits, or 0 if it is unknown
  static constexpr bool default_enabled() { return true; }

 private:
  static constexpr u32 kUnitCount = 2;
  struct RegisterBank {
    u32 base;
    std::vector<u32> words;
  };

  u32& reg_addr(u32 offset);  // returns the copy of a register in `banks_`
  const u32& reg_addr(u32 offset) const { return const_cast<UPBlock_Dither_v3*>(this)->reg_addr(offset); }
  void write_register(u32 offset, u32 value);
  void program_control_register(bool is_enabled);
  void program_modes();

  std::array<RegisterBank, 4> banks_{{{0x8'0000, std::vector<u32>(8)},
                                      {0x8'2000, std::vector<u32>(367)},
                                      {0x8'3000, std::vector<u32>(367)},
                                      {0x8'1000, std::vector<u32>(33)}}};
  std::array<std::vector<DitherSequence::State>, kUnitCount> tables_;
  Property<RuntimeProperty::enableDither> is_requested_{pipe.properties, *this, default_enabled()};
  u32 panel_bits_ = 8;
  bool is_wide_ = false;  // wide and external panels use another dithering mode
  bool was_bypassed_ = false;
  bool needs_banks_ = false, needs_modes_ = false, needs_size_ = false;
};

}  // namespace GXV
