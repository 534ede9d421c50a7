// What the radio writes into its log waits here until the host's memory is awake anyway, or nearly no room is left.
#pragma once
#include <array>

#include "common/link/iop_ringbuffer.h"
#include "hub/framework/services/service.h"
#include "hub/framework/shared_region.h"
#include "hub/ranging/link/transport.h"

class RadioLog {
 public:
  // Whether it should be flushed now.
  bool append(Bytes text);
  void flush();  // with access to the host's memory
  IoStatus set_memory(const RadioLogMemory& memory);

  bool is_captured = true;
  u32 kept = 0, flushed = 0, dropped = 0;  // bytes

 private:
  static constexpr u32 kThreshold = 3072;

  void write(Bytes record);

  std::array<std::byte, 4096> buffer_{};
  SharedRegion region_;
  iop_ringbuffer ring_{};
};
