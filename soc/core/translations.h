// The emulator keeps its translations of code that has run, and notices when the firmware changes the code, but not when
// the PC does. When a new core takes over an emulator, the pages that differ from what the last core had there are
// stale; the others, an image loaded again above all, run at full speed at once.
#pragma once
#include <vector>

#include "soc/core/shared_memory.h"

namespace soc {

class Translations {
 public:
  explicit Translations(const SharedMemory& memory) : memory_(memory) {}

  std::vector<u64>
  begin_core();     // offsets of the stale pages; the firmware is about to start for the first time
  void end_core();  // before the memory is cleared

 private:
  using Contents = std::vector<u64>;  // a digest of each page, 0 where there are only zeros

  Contents read_contents() const;

  const SharedMemory& memory_;
  Contents begun_, left_;
};

}  // namespace soc
