// Settings that depend on the panel alone.
#pragma once
#include <string_view>

#include "display/blocks/block.h"

namespace GXV {

class UPBlock_Tunables_v1 final : public UPBlock {
 public:
  using UPBlock::UPBlock;

  bool select(std::string_view panel);  // false: not supported
  bool did_boot() override;

  static constexpr u32 kPanels = 7;

 private:
  u32 panel_ = 0;
};

}  // namespace GXV
