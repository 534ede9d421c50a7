// Accesses the registers of any layer pipe. Callers specify a register by its offset in the first pipe.
#pragma once
#include "display/stream/register_stream.h"

namespace GXV {

struct LayerRegisters {
  void write(u32 offset, std::span<const u32> words) const { stream.write(offset + base, words); }
  template <typename Register>
  void write(Register value, u32 plane = 0) const {
    stream.write(value, base + 4 * plane);
  }
  // Writes the value to a register and to `Copy`, its copy in the hardware.
  template <typename Copy, typename Register>
  void write_register_and_copy(Register value, u32 plane = 0) const {
    write(value, plane);
    write(Copy{value.word}, plane);
  }
  template <typename Register>
  Register read() const {
    return stream.read<Register>(base);
  }

  VelkoRegisterStream& stream;
  const u32 base;
};

}  // namespace GXV
