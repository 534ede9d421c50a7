// What a block sees of the pipe, in unit tests: registers that keep what is written.
#pragma once
#include "display/blocks/block.h"
#include "display/native/host.h"
#include "kernel/native/registers.h"
#include "soc/storage.h"

struct NativePipe : GXV::PipeServices {
  NativePipe() { stream.init({window.base, window.size, 1}); }
  void request_kpe() override { ++requested_frames; }

  soc::Storage registers;
  const NativeWindow window{0x1000'0000, 0x40'0000, registers};
  int requested_frames = 0;
};
