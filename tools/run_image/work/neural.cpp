/*
 * Loads a program, creates a process for it and prints the average cost of a procedure call. The
 * ids from the replies to the first two commands go into each call, so their order is fixed, and
 * all calls share one input and one output buffer.
 */
#include "host/neural/machine.h"
#include "host/neural/program.h"
#include "tools/run_image/work/work.h"

void measure_neural_instruction_costs() {
  host::NeuralMachine machine;
  machine.session.boot();
  const host::NeuralProgram content(machine.session.memory, 12);
  const u32 program = machine.host.send_command(CVRB_CMD_LOAD_PROGRAM, content.record).record.program;
  const u32 process =
      machine.host.send_command(CVRB_CMD_CREATE_PROCESS, ProcessCommand{program, 0}).record.process;
  const host::Buffer input = machine.session.memory.allocate(host::NeuralProgram::kBufferSize);
  const host::Buffer output = machine.session.memory.allocate(host::NeuralProgram::kBufferSize);
  const auto call = [&] {
    const host::NeuralProgramCall call{program, process, 7, 1, input.address, output.address};
    machine.host.send_command(CVRB_CMD_PROCEDURE_CALL, ProcedureCall(call));
    machine.session.run_for(soc::kMillisecond);
  };
  // Stays outside the measurement, so that costs which arise only once don't raise the average.
  call();
  InstructionCostTable costs("neuralfw");
  constexpr u32 kCalls = 20;
  const soc::SimulationCounters before = soc::simulation_counters();
  for (u32 i = 0; i < kCalls; ++i) call();
  costs.add("a call", soc::simulation_counters() - before, kCalls);
}
