// Loads a small network and calls it from two processes with different priorities. Then counts the core's instructions
// and memory.
#include <iostream>

#include "chip/neural.h"
#include "host/neural/debugger.h"
#include "host/neural/machine.h"
#include "host/neural/program.h"
#include "host/text.h"
#include "tools/run_image/demonstration.h"

namespace {
using host::print;

constexpr u32 kTaskDescriptorCount = 12, kLowPriority = 7, kHighPriority = 2;

struct Network {
  explicit Network(host::NeuralMachine& machine)
      : machine(machine), content(machine.session.memory, kTaskDescriptorCount) {
    const auto loaded = machine.host.send_command(CVRB_CMD_LOAD_PROGRAM, content.record);
    if (loaded.acknowledgement != kDone)
      throw std::runtime_error("the firmware refuses the program: " + machine.host.texts);
    program = loaded.record.program;
  }

  u32 create_process() {
    return machine.host.send_command(CVRB_CMD_CREATE_PROCESS, ProcessCommand{program, 0}).record.process;
  }
  void call(u32 process, u32 priority, u64 number) {
    const host::NeuralProgramCall call{program, process, priority, number, input.address, output.address};
    machine.host.send_command(CVRB_CMD_PROCEDURE_CALL, ProcedureCall(call));
  }
  void wait_for_calls(std::size_t ended) {
    if (!machine.session.run_until([&] { return machine.engine.runs.size() == ended; }))
      throw std::runtime_error(
          print("only %zu of %zu calls are completed after a second", machine.engine.runs.size(), ended));
    machine.session.run_for(soc::kMillisecond);
  }

  host::NeuralMachine& machine;
  const host::NeuralProgram content;
  const host::Buffer input = machine.session.memory.allocate(host::NeuralProgram::kBufferSize);
  const host::Buffer output = machine.session.memory.allocate(host::NeuralProgram::kBufferSize);
  u32 program;
};

void show_log_messages(Network& network) {
  host::NeuralHost& host = network.machine.host;
  const u32 process = network.create_process();
  host.send_command(CVRB_CMD_PRINT_ENABLE, PrintSetting{1});
  host.texts.clear();
  network.call(process, kLowPriority, 1);
  network.wait_for_calls(1);
  std::cout << "what the firmware says of a call, if its host wants to know\n";
  for (std::size_t start = 0, end; (end = host.texts.find('\n', start)) != std::string::npos; start = end + 1)
    std::cout << "  " << host.texts.substr(start, end - start) << '\n';
  host.send_command(CVRB_CMD_PRINT_ENABLE, PrintSetting{0});
}

void show_calls(Network& network) {
  constexpr u32 kCalls = 8;
  auto& machine = network.machine;
  const soc::Core& core = machine.chip.core;
  const u32 processes[] = {network.create_process(), network.create_process()};
  struct CallTiming {
    bool is_urgent;
    soc::Time called, accepted;
  } ways[kCalls];
  std::vector<std::pair<u64, soc::Time>> ends;
  machine.host.on_event = [&](const ProgramEvent& event) {
    if (event.status == kCallDone) ends.emplace_back(event.uuid, core.now());
  };

  const std::size_t first = machine.engine.runs.size();
  for (u32 i = 0; i < kCalls; ++i) {
    const bool is_urgent = i % 4 == 3;
    ways[i] = {is_urgent, core.now(), 0};
    network.call(processes[is_urgent], is_urgent ? kHighPriority : kLowPriority, i);
    ways[i].accepted = core.now();
  }
  network.wait_for_calls(first + kCalls);
  machine.host.on_event = {};

  std::cout << "calls of two processes, in the order of their ends (microseconds)\n"
               "  call  process  priority  called  accepted  in the engine  started   ended    told\n";
  const auto since_first_call = [&](soc::Time time) {
    return static_cast<double>(time - ways[0].called) / soc::kMicrosecond;
  };
  soc::Time gap = 0;
  for (u32 i = 0; i < kCalls; ++i) {
    const auto [number, reported] = ends.at(i);
    const CallTiming& way = ways[number];
    const soc::EngineRun& run = machine.engine.runs[first + i];
    if (i) gap = std::max(gap, run.started - machine.engine.runs[first + i - 1].ended);
    std::cout << print(
        "  %4u  %7u  %8u  %6.1f  %8.1f  %13.1f  %7.1f  %6.1f  %6.1f\n", static_cast<u32>(number),
        processes[way.is_urgent], way.is_urgent ? kHighPriority : kLowPriority, since_first_call(way.called),
        since_first_call(way.accepted), since_first_call(run.queued), since_first_call(run.started),
        since_first_call(run.ended), since_first_call(reported));
  }
  std::cout << print("  the engine's longest pause between them: %u ns\n", static_cast<u32>(gap));
}

// Counts the instructions for a command and for calls. The firmware has no other work and each instruction takes one
// nanosecond, so a time in nanoseconds is the number of instructions.
void count_instructions(Network& network) {
  auto& machine = network.machine;
  const soc::Core& core = machine.chip.core;
  const u32 process = network.create_process();
  soc::Time reported = 0;
  machine.host.on_event = [&](const ProgramEvent&) { reported = core.now() - host::Mailbox::kLatency; };

  const auto count_call = [&](const char* what) {
    const soc::Time rung = core.now();
    network.call(process, kLowPriority, 1);
    network.wait_for_calls(machine.engine.runs.size() + 1);
    const soc::EngineRun& run = machine.engine.runs.back();
    std::cout << print("  %5u from a call's doorbell to the engine's start, %u from its end to the host%s\n",
                       static_cast<u32>(run.queued - rung), static_cast<u32>(reported - run.ended), what);
  };
  const soc::Time before = core.busy();
  machine.host.send_command(CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK, InterfaceVersion{3, 0, 0, 0});
  std::cout << print(
      "instructions, where an access to a device counts as one\n"
      "  %5u for a command without work\n",
      static_cast<u32>(core.busy() - before));
  count_call("");
  machine.host.send_command(CVRB_CMD_SET_VRB_PMU_BASE2,
                            PowerManagerAddress{chip::kNeuralPowerDomainsAddress});
  count_call(", with its power switched");
  machine.host.on_event = {};
}

// Memory used in the firmware's own heap, and memory lent by the host.
struct MemoryUsage {
  u64 own, lent = 0;

  explicit MemoryUsage(host::NeuralMachine& machine) {
    constexpr std::string_view kUsed = "Current extra heap allocated space : ";
    const std::string text =
        host::NeuralDebugger(machine.session, machine.host).text(neural_debug::kConfiguration);
    own = std::stoull(text.substr(text.find(kUsed) + kUsed.size()));
    for (const auto& [address, loan] : machine.host.allocations) lent += loan.bytes.size();
  }
};

void show_memory_usage(host::NeuralMachine& machine) {
  const MemoryUsage before(machine);
  Network network(machine);
  const MemoryUsage loaded(machine);
  network.create_process();
  const MemoryUsage created(machine);
  const auto print_memory = [](const char* what, const MemoryUsage& from, const MemoryUsage& to) {
    std::cout << print("  %5u for a %s, and %u of the host's\n", static_cast<u32>(to.own - from.own), what,
                       static_cast<u32>(to.lent - from.lent));
  };
  std::cout << "bytes of memory\n";
  print_memory("program", before, loaded);
  print_memory("process", loaded, created);
}

void show_network(host::NeuralMachine& machine) {
  Network network(machine);
  show_log_messages(network);
  show_calls(network);
  count_instructions(network);
  show_memory_usage(network.machine);
}
const Demonstration demonstration({"neuralfw"}, {scene<show_network>("network")});
}  // namespace
