// Stream commands that read and write the GPU's registers and the host's memory.
#include "gpu/hardware/gpu.h"
#include "gpu/streams/operands.h"

StreamRegisters kpqStreamRegisters;

namespace {
u32 register_size(u32 type) {
  switch (type) {
    case KPQSKUCommandTypeRegWrite8:
    case KPQSKUCommandTypeRegRead8: return 1;
    case KPQSKUCommandTypeRegWrite32:
    case KPQSKUCommandTypeRegRead32:
    case KPQSKUCommandTypeRegPoll32: return 4;
    default: return 8;
  }
}

u64 address_of_register(const Stream& stream, u32 offset) {
  if (offset + sizeof(u64) > kpqGpu.size || offset % register_size(stream.word().type)) [[unlikely]]
    stream.abort_invalid_address(offset);
  return kpqGpu.base + offset;
}
}  // namespace

Stream::Action write_register(Stream& stream) {
  const GpuStreamWord word = stream.word();
  const bool is_long = word.type == KPQSKUCommandTypeRegWrite64;
  const u64 address = address_of_register(stream, word.register_offset);
  const Operand operand(stream, word.written, sizeof word, is_long ? sizeof(u64) : sizeof(u32));
  if (is_long)
    write_register64(address, operand.value);
  else if (word.type == KPQSKUCommandTypeRegWrite32)
    write_register32(address, static_cast<u32>(operand.value));
  else
    write_register8(address, static_cast<u8>(operand.value));
  return stream.advance(operand.end);
}

Stream::Action read_register(Stream& stream) {
  const GpuStreamWord word = stream.word();
  const u64 address = address_of_register(stream, word.register_offset);
  u64& destination = kpqStreamRegisters.values[word.read_into];
  switch (word.type) {
    case KPQSKUCommandTypeRegRead64: destination = read_register64(address); break;
    case KPQSKUCommandTypeRegRead32: destination = read_register32(address); break;
    default: destination = read_register8(address);
  }
  return stream.advance();
}

Stream::Action poll_register(Stream& stream) {
  const GpuStreamWord word = stream.word();
  const u64 address = address_of_register(stream, word.register_offset);
  if (word.type == KPQSKUCommandTypeRegPoll64) {
    const auto command = stream.command<GpuPollCommand<u64>>();
    poll([=, mask = +command.mask, value = +command.value] {
      return (read_register64(address) & mask) == value;
    });
    return stream.advance(sizeof command);
  }
  const auto command = stream.command<GpuPollCommand<u32>>();
  poll([=, mask = +command.mask, value = +command.value] {
    return (read_register32(address) & mask) == value;
  });
  return stream.advance(sizeof command);
}

Stream::Action write_memory(Stream& stream) {
  const GpuStreamWord word = stream.word();
  const bool is_long = word.type == KPQSKUCommandTypeMemWrite64;
  const auto command = stream.command<GpuMemoryAccessCommand>();
  const Operand operand(stream, word.stored, sizeof command, is_long ? sizeof(u64) : sizeof(u32));
  if (is_long)
    *stream.record(GpuPointer<u64>{command.address}) = operand.value;
  else
    *stream.record(GpuPointer<u32>{command.address}) = static_cast<u32>(operand.value);
  return stream.advance(operand.end);
}

Stream::Action read_memory(Stream& stream) {
  const GpuStreamWord word = stream.word();
  const auto command = stream.command<GpuMemoryAccessCommand>();
  u64& destination = kpqStreamRegisters.values[word.destination];
  if (word.type == KPQSKUCommandTypeMemRead64)
    destination = *stream.record(GpuPointer<u64>{command.address});
  else
    destination = *stream.record(GpuPointer<u32>{command.address});
  return stream.advance(sizeof command);
}

Stream::Action copy_registers(Stream& stream) {
  const GpuStreamWord word = stream.word();
  const u32 count = word.count;
  for (u32 i = 0; i < count; ++i) {
    const auto copy = stream.command<GpuRegisterCopy>(sizeof word + i * sizeof(GpuRegisterCopy));
    const u64 address = address_of_register(stream, copy.register_offset);
    u64* const memory = stream.record(copy.memory);
    if (word.from_registers)
      *memory = read_register64(address);
    else
      write_register64(address, *memory);
  }
  return stream.advance(sizeof word + u64{count} * sizeof(GpuRegisterCopy));
}
