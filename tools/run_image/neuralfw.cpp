// Two processes of one small network call it at different priorities; then the core's work for one call is counted.
#include <iostream>

#include "host/neural/machine.h"
#include "host/neural/program.h"
#include "host/text.h"
#include "soc/neural/map.h"
#include "tools/run_image/demonstration.h"

namespace {
using host::print;

constexpr u32 kDescriptors = 12, kPatient = 7, kUrgent = 2;

struct Network {
  explicit Network(host::NeuralMachine& machine)
      : machine(machine), content(machine.session.memory, kDescriptors) {
    const auto loaded = machine.host.ask(CVRB_CMD_LOAD_PROGRAM, content.record);
    if (loaded.acknowledgement != kDone)
      throw std::runtime_error("the program is refused: " + machine.host.texts);
    program = loaded.record.program;
  }

  u32 create_process() {
    return machine.host.ask(CVRB_CMD_CREATE_PROCESS, ProcessCommand{program, 0}).record.process;
  }
  void call(u32 process, u32 priority, u64 number) {
    const host::NeuralCall call{program, process, priority, number, buffer.address, buffer.address};
    machine.host.ask(CVRB_CMD_PROCEDURE_CALL, ProcedureCall(call));
  }
  void wait_for(std::size_t ended) {
    if (!machine.session.run_until([&] { return machine.engine.runs.size() == ended; }))
      throw std::runtime_error("calls do not end");
    machine.session.run_for(soc::kMillisecond);
  }

  host::NeuralMachine& machine;
  const host::NeuralProgram content;
  const host::Buffer buffer = machine.session.memory.allocate(host::NeuralProgram::kBufferSize);
  u32 program;
};

void show_calls(Network& network) {
  constexpr u32 kCalls = 8;
  auto& machine = network.machine;
  const u32 patient = network.create_process(), urgent = network.create_process();
  const soc::Time start = machine.chip.core.now();
  for (u32 i = 1; i <= kCalls; ++i) network.call(i % 4 ? patient : urgent, i % 4 ? kPatient : kUrgent, i);
  network.wait_for(kCalls);

  std::cout << "calls of a network, in the order of their ends; every fourth one is urgent (microseconds)\n"
               "  call  queue     queued    started      ended\n";
  const auto since = [start](soc::Time time) {
    return static_cast<double>(time - start) / soc::kMicrosecond;
  };
  auto run = machine.engine.runs.begin();
  for (const ProgramEvent& event : machine.host.events) {
    if (event.status != kCallDone) continue;
    std::cout << print("  %4u  %5u %10.1f %10.1f %10.1f\n", static_cast<u32>(event.uuid), run->queue,
                       since(run->queued), since(run->started), since(run->ended));
    ++run;
  }
}

// The firmware does nothing else meanwhile, and an instruction takes a nanosecond.
void count_instructions(Network& network) {
  auto& machine = network.machine;
  const soc::Core& core = machine.chip.core;
  const u32 process = network.create_process();
  soc::Time told = 0;
  machine.host.on_event = [&](const ProgramEvent&) { told = core.now() - host::Mailbox::kLatency; };

  const auto count_call = [&](const char* what) {
    const soc::Time rung = core.now();
    network.call(process, kPatient, 1);
    network.wait_for(machine.engine.runs.size() + 1);
    const soc::EngineRun& run = machine.engine.runs.back();
    std::cout << print("  %5u from a call's doorbell to the engine's start, %u from its end to the host%s\n",
                       static_cast<u32>(run.queued - rung), static_cast<u32>(told - run.ended), what);
  };
  const soc::Time before = core.busy();
  machine.host.ask(CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK, InterfaceVersion{3, 0, 0, 0});
  std::cout << print(
      "instructions, where an access to a device counts as one:\n"
      "  %5u for a command without work\n",
      static_cast<u32>(core.busy() - before));
  count_call("");
  machine.host.ask(CVRB_CMD_SET_VRB_PMU_BASE2, PowerManagerAddress{soc::map::kNeuralPowerDomains});
  count_call(", with its power switched");
  machine.host.on_event = {};
}

const Demonstration demonstration("neuralfw", [](host::Machine& any) {
  Network network(dynamic_cast<host::NeuralMachine&>(any));
  show_calls(network);
  count_instructions(network);
});
}  // namespace
