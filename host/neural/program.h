// A program for the neural engine in the host's memory, and the calls of its procedures. Its sections may be changed
// before it is loaded.
#pragma once
#include "host/neural/network.h"
#include "host/shared_memory.h"

namespace host {

class NeuralProgram {
 public:
  static constexpr u32 kText = kNeuralText, kInput = kNeuralInput, kOutput = kNeuralOutput;
  static constexpr u64 kBufferSize = kNeuralBufferSize;

  NeuralProgram(SharedMemory& memory, const NeuralFile& file);
  // One procedure, which reads one buffer and writes another.
  NeuralProgram(SharedMemory& memory, u32 tasks);

  ProgramLoad record{};
  Buffer generic, kernel, text, operations, procedures, kernel_properties, descriptors;
};

struct NeuralCall {
  u32 program, process;
  u32 priority;  // 2 to 7, the first is the most urgent
  u64 uuid;
  u64 input, output;  // addresses
  u32 procedure = 0;
  operator ProcedureCall() const;
};

}  // namespace host
