#include "display/pipeline/register_stream.h"

#include "kernel/host/crashlog.h"

void VelkoRegisterStream::write(u32 offset, std::span<const u32> values) {
  const u64 start = write_base + offset;
  if (start + values.size_bytes() > window_.size) KSQ_abort("write request out of bounds of register map\n");
  u64 address = Registers(window_).base + start;
  for (const u32 value : values) {
    write_register32(address, value);
    address += sizeof value;
  }
}
