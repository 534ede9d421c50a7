// A program for the neural engine in the host's memory, and calls of its procedures. The sections may be changed before
// the program is loaded.
//
//   const host::NeuralProgram content(machine.session.memory, 3);
//   const u32 program = machine.host.send_command(CVRB_CMD_LOAD_PROGRAM, content.record).record.program;
//   const u32 process = machine.host.send_command(CVRB_CMD_CREATE_PROCESS, ProcessCommand{program}).record.process;
//   const host::NeuralProgramCall call{program, process, 2, 1, input.address, output.address};
//   bool has_ended = false;
//   machine.host.on_event = [&](const ProgramEvent& event) { has_ended = event.status != kCallStarted; };
//   machine.host.send_command(CVRB_CMD_PROCEDURE_CALL, ProcedureCall(call));
//   machine.session.run_until([&] { return has_ended; });
//
// The simulated engine does not calculate anything: `machine.engine.compute` has to write the output.
#pragma once
#include "host/neural/network.h"
#include "host/shared_memory.h"

namespace host {

class NeuralProgram {
 public:
  static constexpr u64 kBufferSize = kNeuralBufferSize;

  NeuralProgram(SharedMemory& memory, const NeuralProgramFile& file);
  // Makes a program with one procedure, which reads one buffer and writes another.
  NeuralProgram(SharedMemory& memory, u32 tasks);

  ProgramLoadCommand record{};
  Buffer generic, kernel, text, operations, procedures, kernel_properties, descriptors;
};

struct NeuralProgramCall {
  u32 program, process;
  u32 priority;  // 2 (most urgent) to 7
  u64 uuid;
  u64 input, output;  // addresses of the buffers
  u32 procedure = 0;
  operator ProcedureCall() const;
};

}  // namespace host
