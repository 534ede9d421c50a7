// Functions that the start commands of all data masters share.
#pragma once
#include "gpu/hardware/gpu.h"
#include "gpu/streams/stream.h"

// Writes the values that a command contains to `registers`, in the same order.
template <typename Word, u64 count>
void write_registers(const Stream& stream, GpuPointer<Word> values, const u32 (&registers)[count]) {
  const Word* const first = stream.record(values, count);
  for (u64 i = 0; i < count; ++i) {
    const u64 address = kpqGpu.base + registers[i];
    if constexpr (sizeof(Word) == sizeof(u64))
      write_register64(address, first[i]);
    else
      write_register32(address, first[i]);
  }
}

// Packs the instance, the host's trace value and flags into one argument of the events that report the start of work.
inline u32 pack_work_start_details(const Stream& stream, u32 trace, u32 flags) {
  return stream.instance << 4 | trace << 8 | flags;
}

// Returns the register value that selects the command's page tables.
template <typename Command>
u32 make_context_word(const Command& command) {
  WorkContext context;
  context.low = command.context_low;
  context.high = command.context_high;
  return context.word;
}
