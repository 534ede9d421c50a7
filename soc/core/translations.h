// Finds stale translations when an emulator is reused for another core. The emulator keeps translated code. It notices
// when the firmware changes code, but not when the simulator loads another image. Pages that differ from the previous
// core's memory are stale. All others, especially those of an image that is loaded again, run at full speed
// immediately.
#pragma once
#include <vector>

#include "soc/core/shared_memory.h"

namespace soc {

class Translations {
 public:
  explicit Translations(const SharedMemory& memory) : memory_(memory) {}

  // Returns the offsets of the pages whose code the emulator must translate again. Call this before the first start of
  // the firmware.
  std::vector<u64> begin_core();
  void end_core();  // call it before the memory is cleared

 private:
  using PageDigests = std::vector<u64>;  // a digest for each page; 0 if it only contains zeros

  PageDigests read_page_digests() const;

  const SharedMemory& memory_;
  PageDigests digests_at_start_, digests_at_end_;
};

}  // namespace soc
