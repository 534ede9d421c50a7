// Interface of a chip that is connected by SPI. For each word that the chip receives, it returns a word.
#pragma once
#include "common/types.h"

namespace soc {

class SpiChip {
 public:
  virtual ~SpiChip() = default;
  virtual void select() = 0;  // called before the first word of a transfer
  virtual u32 exchange(u32 word, u32 bits) = 0;
  virtual void deselect() {}
};

}  // namespace soc
