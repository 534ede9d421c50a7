// Buffers the radio's log, so that the host's memory need not be powered for each line. The buffer is written to that
// memory when it is powered anyway, or when the buffer is nearly full.
#pragma once
#include <array>

#include "common/link/iop_ringbuffer.h"
#include "hub/framework/services/service.h"
#include "hub/framework/shared_region.h"
#include "hub/ranging/link/transport.h"

class RadioLog {
 public:
  // Returns whether the buffer should be flushed now.
  bool append(Bytes text);
  void flush();  // must be called only while the host's memory is accessible
  IoStatus set_memory(const RadioLogMemory& memory);

  bool is_captured = true;
  u32 buffered_bytes = 0, flushed = 0, dropped = 0;  // in bytes

 private:
  static constexpr u32 kPublishThreshold = 3072;

  void write(Bytes record);

  std::array<std::byte, 4096> buffer_{};
  SharedRegion region_;
  iop_ringbuffer ring_{};
};
