// Settings of the hardware's trace of register accesses. They are read from the configuration or from boot arguments.
#pragma once
#include <array>

#include "display/block_base/block.h"

namespace GXV {

struct RegisterTrace {
  u32 control = 0;
  std::array<u64, 4> filters{}, masks{};

  // Settings that are not specified stay unchanged. Returns false if none is specified.
  bool read_configuration(PipeServices& pipe);
  bool read_boot_arguments();
  void log() const;

 private:
  template <typename Read>
  bool read(Read read);
};

}  // namespace GXV
