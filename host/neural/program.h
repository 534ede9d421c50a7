// A program for the neural engine in the host's memory, and calls of its procedures. The sections may be changed before
// the program is loaded.
#pragma once
#include "host/neural/network.h"
#include "host/shared_memory.h"

namespace host {

class NeuralProgram {
 public:
  static constexpr u32 kText = kNeuralText, kInput = kNeuralInput, kOutput = kNeuralOutput;
  static constexpr u64 kBufferSize = kNeuralBufferSize;

  NeuralProgram(SharedMemory& memory, const NeuralFile& file);
  // Makes a program with one procedure, which reads one buffer and writes another.
  NeuralProgram(SharedMemory& memory, u32 tasks);

  ProgramLoad record{};
  Buffer generic, kernel, text, operations, procedures, kernel_properties, descriptors;
};

struct NeuralCall {
  u32 program, process;
  u32 priority;  // 2 (most urgent) to 7
  u64 uuid;
  u64 input, output;  // addresses of the buffers
  u32 procedure = 0;
  operator ProcedureCall() const;
};

}  // namespace host
