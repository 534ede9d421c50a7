// A register of the GPU whose offset the host provides. Offset 0 and offsets that are unaligned or outside the GPU's
// window are invalid: reading them returns 0, and writing them does nothing.
#pragma once
#include "gpu/hardware/gpu.h"

struct HostDefinedRegister {
  u64 offset;

  u64 read() const { return is_accessible(8) ? read_register64(kpqGpu.base + offset) : 0; }
  void write(u64 value) const {
    if (is_accessible(8)) write_register64(kpqGpu.base + offset, value);
  }
  u32 read32() const { return is_accessible(4) ? read_register32(kpqGpu.base + offset) : 0; }
  void write32(u32 value) const {
    if (is_accessible(4)) write_register32(kpqGpu.base + offset, value);
  }

 private:
  bool is_accessible(u64 width) const {
    return offset && offset % width == 0 && offset + width <= kpqGpu.size;
  }
};
