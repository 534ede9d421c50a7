// Finds stale translations when an emulator is reused for another core. The emulator keeps translated code. It notices
// when the firmware changes code, but not when the simulator loads another image. Pages that differ from the previous
// core's memory are stale. All others, especially those of an image that is loaded again, run at full speed
// immediately.
#pragma once
#include <vector>

#include "soc/core/shared_memory.h"

namespace soc {

class TranslatedPages {
 public:
  explicit TranslatedPages(const SharedMemory& memory) : memory_(memory) {}

  // Returns the offsets of the pages whose code the emulator must translate again. Call this before the first start of
  // the firmware.
  std::vector<u64> find_stale_pages();
  void record_changed_pages();  // call it before the memory is cleared

 private:
  using PageHashes = std::vector<u64>;  // the hash of each page; 0 if it only contains zeros

  PageHashes hash_pages() const;

  const SharedMemory& memory_;
  PageHashes hashes_at_start_, hashes_at_end_;
};

}  // namespace soc
