// What the hardware's own trace of register accesses records, as the configuration or the boot arguments choose it.
#pragma once
#include <array>

#include "display/block_base/block.h"

namespace GXV {

struct RegisterTrace {
  u32 control = 0;
  std::array<u64, 4> filters{}, masks{};

  // Where nothing is said of it, it stays as it is. False: nothing is said at all.
  bool read_configuration(PipeServices& pipe);
  bool read_boot_arguments();
  void log() const;

 private:
  template <typename Read>
  bool read(Read read);
};

}  // namespace GXV
