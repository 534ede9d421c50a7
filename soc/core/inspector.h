// Examines stopped firmware: its position, its callers, and the memory at its virtual addresses.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "soc/core/data_cache.h"
#include "soc/core/emulator.h"
#include "soc/core/memory.h"

namespace soc {

class CoreInspector {
 public:
  CoreInspector(const Memory& memory, Emulator& emulator, const DataCache* cache)
      : memory_(memory), emulator_(emulator), cache_(cache), monitor_(emulator.memory.monitor_page()) {}

  // Returns a name for a code address, for example from the image's symbols.
  std::function<std::string(u64 address)> name_of;

  u64 pc();
  std::vector<u64> backtrace();  // the program counter, then the addresses of the calls that led to it
  std::string describe();        // describes the state for error messages

  // Returns the memory from a virtual address to the end of its page, or nothing if it is not mapped.
  std::span<std::byte> at(u64 address);

 private:
  void request_core_state(u64 address);

  const Memory& memory_;
  Emulator& emulator_;
  const DataCache* const cache_;
  SecureMonitorPage& monitor_;
};

}  // namespace soc
