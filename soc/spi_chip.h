// A chip on an SPI: every word that it is sent brings one back.
#pragma once
#include "common/types.h"

namespace soc {

class SpiChip {
 public:
  virtual ~SpiChip() = default;
  virtual void select() = 0;  // the first word follows
  virtual u32 exchange(u32 word, u32 bits) = 0;
  virtual void deselect() {}
};

}  // namespace soc
