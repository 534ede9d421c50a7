// A small program for the neural engine, in the host's memory: one procedure, which reads one buffer and writes
// another. Its sections may be changed before it is loaded.
#pragma once
#include <array>

#include "host/shared_memory.h"
#include "neural/protocol/program.h"

namespace host {

class NeuralProgram {
 public:
  static constexpr u32 kText = 1, kInput = 10, kOutput = 11;  // numbers of its buffers
  static constexpr u64 kBufferSize = 256;

  NeuralProgram(SharedMemory& memory, u32 descriptors);

  ProgramLoad record{};
  Buffer generic, text, operations, procedures, descriptors;

 private:
  void write_generic(SharedMemory& memory);
  void write_descriptors(SharedMemory& memory, u32 count);
  void write_operation(SharedMemory& memory, u32 descriptors);
  void write_procedure(SharedMemory& memory);
};

struct NeuralCall {
  u32 program, process;
  u32 priority;  // 2 to 7, the first is the most urgent
  u64 uuid;
  u64 input, output;  // addresses
  operator ProcedureCall() const;
};

}  // namespace host
