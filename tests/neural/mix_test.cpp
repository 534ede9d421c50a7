// needs: images/neuralfw
// A busy host that makes random requests, with an engine that sometimes hangs.
#include <algorithm>
#include <random>

#include "chip/neural.h"
#include "tests/neural/programs.h"

namespace {
struct NeuralMix : NeuralPrograms, testing::WithParamInterface<u32> {
  // With even parameters, the host packs its buffers closely together.
  NeuralMix() : NeuralPrograms([](host::NeuralHost& host) { host.packing = GetParam() % 2 ? 0 : 64; }) {}
  struct Process {
    u32 program, id;
  };
  enum Outcome { kMustFail, kMayFail };
  struct Period {
    soc::Time start, end;
  };

  u32 pick(u32 count) { return static_cast<u32>(random() % count); }
  template <typename Record>
  Acknowledgement send_command(u16 id, const Record& record) {
    return host.send_command(id, record).acknowledgement;
  }

  void load() {
    const u32 loaded = NeuralPrograms::load(contents[pick(std::size(contents))]);
    ASSERT_EQ(loaded == kNoId, programs.size() == 64);
    if (loaded != kNoId) programs.push_back(loaded);
  }
  void unload() {
    if (programs.empty()) return;
    const auto program = programs.begin() + pick(static_cast<u32>(programs.size()));
    const bool is_used = std::ranges::count(processes, *program, &Process::program);
    ASSERT_EQ(NeuralPrograms::unload(*program), is_used ? kFailed : kDone);
    if (!is_used) programs.erase(program);
  }
  void create() {
    if (programs.empty()) return;
    const u32 program = programs[pick(static_cast<u32>(programs.size()))];
    const u32 id = create_process(program);
    ASSERT_NE(id, kNoId);
    processes.push_back({program, id});
  }
  void terminate() {
    if (processes.empty()) return;
    const auto process = processes.begin() + pick(static_cast<u32>(processes.size()));
    terminations.push_back({machine.chip.core.now(), 0});
    ASSERT_EQ(NeuralPrograms::terminate(process->program, process->id), kDone);
    terminations.back().end = machine.chip.core.now();
    processes.erase(process);
  }
  void call() {
    if (processes.empty()) return;
    const Process& process = processes[pick(static_cast<u32>(processes.size()))];
    const bool is_right = pick(10);
    const u64 wrong[] = {host.allocations.begin()->first, 0x4000, 0};
    const host::NeuralProgramCall call{process.program, process.id,
                                       2 + pick(6),     outcomes.size(),
                                       input.address,   is_right ? output.address : wrong[pick(3)]};
    ProcedureCall record(call);
    if (pick(4) == 0) record.statistics = host::describe_buffer(0, 0, statistics.address, 52 + pick(500));
    ASSERT_EQ(send_command(CVRB_CMD_PROCEDURE_CALL, record), kDone);
    outcomes.push_back(is_right ? kMayFail : kMustFail);
  }
  // A stop may fail only if the engine has hung.
  void stop() {
    const Acknowledgement stopped = host.send_command(CVRB_CMD_STOP).acknowledgement;
    ASSERT_TRUE(stopped == kDone || has_hung);
    host.send_command(CVRB_CMD_START);
  }
  void disturb() {
    switch (pick(10)) {
      case 0: return set_property(0xC0, pick(2));  // the engine's power management
      case 1: return set_property(4609, pick(2));  // how calls are aborted
      case 2: hangs = pick(4) == 0; return;
      case 3:
        host.set_event_reading_suspended(true);
        timeout = 100;
        return;
      case 4: return machine.engine.push_event(soc::NeuralEngine::Event{pick(16)}, 64 + pick(192), pick(100));
      case 5: return machine.engine.push_debug_event(pick(16), pick(256), pick(100));
      case 6: send_command(CVRB_CMD_PRINT_ENABLE, PrintSetting{pick(2)}); return;
      case 7: send_command(CVRB_CMD_TRACE_ENABLE, TraceEnable{pick(8)}); return;
      case 8: return set_property(0x1101, pick(12));  // how often the firmware runs each call
      case 9: return sleep();
    }
  }
  void sleep() {
    wakes = true;
    const Acknowledgement slept = host.send_command(CVRB_CMD_SUSPEND).acknowledgement;
    wakes = false;
    ASSERT_TRUE(slept == kDone || has_hung);
  }
  void wake_if_asleep() {
    if (wakes && host.is_asleep()) machine.wake();
    machine.chip.core.schedule_after(soc::kMillisecond, [this] { wake_if_asleep(); });
  }
  void act() {
    if (timeout && !--timeout) host.set_event_reading_suspended(false);
    static constexpr struct {
      u32 weight;
      void (NeuralMix::*action)();
    } kActions[] = {{60, &NeuralMix::call},   {5, &NeuralMix::load},      {4, &NeuralMix::unload},
                    {8, &NeuralMix::create},  {5, &NeuralMix::terminate}, {2, &NeuralMix::stop},
                    {5, &NeuralMix::disturb}, {20, &NeuralMix::wait}};
    u32 chosen = pick(109);
    for (const auto& [weight, action] : kActions) {
      if (chosen < weight) return (this->*action)();
      chosen -= weight;
    }
  }
  void wait() { machine.session.run_for(pick(300) * soc::kMicrosecond); }

  // Returns whether the host may receive these reports about a call. If the engine hangs, the firmware reports the
  // failure of a call with repetitions even while the call's first run still waits for the engine. If that run starts
  // later, the report of the start follows that of the failure.
  bool is_right(const Statuses& statuses, Outcome outcome) const {
    if (statuses == Statuses{kCallFailed}) return true;
    if (outcome == kMustFail) return false;
    return statuses == (Statuses{kCallStarted, kCallDone}) ||
           statuses == (Statuses{kCallStarted, kCallFailed}) ||
           (has_hung && statuses == (Statuses{kCallFailed, kCallStarted}));
  }

  // Checks that the most urgent call always started first. Aborts can change the order for a while.
  void check_priorities() const {
    const auto is_disturbed = [this](soc::Time start, soc::Time end) {
      return std::ranges::any_of(terminations,
                                 [=](const Period& each) { return each.start < end && start < each.end; });
    };
    for (const soc::EngineRun& run : machine.engine.runs)
      for (const soc::EngineRun& other : machine.engine.runs) {
        if (other.queue <= run.queue || other.queued >= run.started || other.started <= run.started) continue;
        if (!is_disturbed(other.queued, other.started)) ADD_FAILURE() << run.started;
      }
    EXPECT_GT(machine.engine.runs.size(), 100u);
  }

  std::mt19937 random{GetParam()};
  const host::NeuralProgram contents[4] = {
      {machine.session.memory, 1},
      {machine.session.memory, 5},
      {machine.session.memory, 20},
      {machine.session.memory,  // a long network, which more urgent ones can interrupt between its tasks
       host::NeuralProgramFile({.operations = {{.tasks = {30, host::NeuralTask{.may_switch = true}}}}})}};
  const host::Buffer statistics = machine.session.memory.allocate(1000);
  std::vector<u32> programs;
  std::vector<Process> processes;
  std::vector<Outcome> outcomes;  // outcome of each call, indexed by its uuid
  std::vector<Period> terminations;
  bool hangs = false, has_hung = false, wakes = false;
  // Number of requests that the host still sends before it reads and returns the firmware's messages again. 0: the host
  // reads and returns them at once.
  u32 timeout = 0;
};

TEST_P(NeuralMix, EveryCallEndsOnceAndNothingLeaks) {
  machine.engine.hangs = [this](const soc::EngineRun&) {
    has_hung |= hangs;
    return std::exchange(hangs, false);
  };
  send_command(CVRB_CMD_SET_VRB_PMU_BASE2, PowerManagerAddress{chip::kNeuralPowerDomainsAddress});
  wake_if_asleep();
  for (int i = 0; i < 1500 && !HasFatalFailure(); ++i) act();

  hangs = false;
  host.set_event_reading_suspended(false);
  while (!processes.empty() && !HasFatalFailure()) terminate();
  while (!programs.empty() && !HasFatalFailure()) unload();
  EXPECT_EQ(host.send_command(CVRB_CMD_STOP).acknowledgement, kDone);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_FALSE(machine.engine.has_power());
  EXPECT_EQ(host.allocations.size(), initial_allocations);
  for (u64 uuid = 0; uuid < outcomes.size(); ++uuid)
    ASSERT_TRUE(is_right(statuses_of(uuid), outcomes[uuid]))
        << uuid << ": " << testing::PrintToString(statuses_of(uuid));
  check_priorities();
}
INSTANTIATE_TEST_SUITE_P(Seeds, NeuralMix, testing::Range(1u, 4u));
}  // namespace
