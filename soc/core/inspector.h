// Looks at a stopped firmware: where it stands, who called, what lies at its virtual addresses.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "soc/core/data_cache.h"
#include "soc/core/emulator.h"
#include "soc/core/memory.h"

namespace soc {

class Inspector {
 public:
  Inspector(const Memory& memory, Emulator& emulator, const DataCache* cache)
      : memory_(memory), emulator_(emulator), cache_(cache), door_(emulator.memory.doorway()) {}

  // Names a code address in descriptions, for example from the image's symbols.
  std::function<std::string(u64 address)> name_of;

  u64 pc();
  std::vector<u64> call_chain();  // the program counter and the return addresses behind it
  std::string describe();         // all that helps to find out why the firmware got here

  // The memory behind a virtual address of the firmware, up to the end of its page; empty if there is none.
  std::span<std::byte> at(u64 address);

 private:
  void ask(u64 address);

  const Memory& memory_;
  Emulator& emulator_;
  const DataCache* const cache_;
  Doorway& door_;
};

}  // namespace soc
