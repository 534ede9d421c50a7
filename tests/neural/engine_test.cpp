// needs: images/neuralfw
// The neural engine's power, aborts, hangs and priorities, as seen by the host.
#include <algorithm>
#include <random>
#include <set>

#include "chip/neural.h"
#include "tests/neural/programs.h"

namespace {
struct NeuralEngine : NeuralPrograms {
  // A register whose value the firmware restores when the engine gets power again.
  static constexpr u64 kSaved = 0x9358;
  u32 load_tasks(u32 tasks) { return load(host::NeuralProgram(machine.session.memory, tasks)); }
  void send_power_manager() {
    const PowerManagerAddress address{chip::kNeuralPowerDomainsAddress};
    EXPECT_EQ(host.send_command(CVRB_CMD_SET_VRB_PMU_BASE2, address).acknowledgement, kDone);
  }
  auto count_points(u16 point) const {
    return std::ranges::count(host.trace_points, point, &TracePoint::point);
  }
};

TEST_F(NeuralEngine, HasPowerOnlyWhileItWorks) {
  const u32 loaded = load_tasks(3), process = create_process(loaded);
  EXPECT_TRUE(machine.engine.has_power());
  constexpr u64 kTunable = 0x14008;
  machine.engine.write(kSaved, 4, 0x1234);
  const u64 tunable = machine.engine.read(kTunable, 4);
  EXPECT_NE(tunable, 0u);
  send_power_manager();
  EXPECT_FALSE(machine.engine.has_power());
  machine.engine.compute = [&](const soc::EngineRun&) {
    EXPECT_EQ(machine.engine.read(kSaved, 4), 0x1234u);
    EXPECT_EQ(machine.engine.read(kTunable, 4), tunable);
  };
  for (u64 i = 1; i <= 3; ++i) {
    call(loaded, process, 2, i);
    machine.session.run_for(soc::kMillisecond);
    EXPECT_EQ(statuses_of(i), (Statuses{kCallStarted, kCallDone}));
    EXPECT_FALSE(machine.engine.has_power());
  }
}

TEST_F(NeuralEngine, WorksAfterSleep) {
  const u32 loaded = load_tasks(3), process = create_process(loaded);
  machine.engine.write(kSaved, 4, 0x1234);
  machine.engine.compute = [&](const soc::EngineRun&) { EXPECT_EQ(machine.engine.read(kSaved, 4), 0x1234u); };
  send_power_manager();
  for (u64 i = 1; i <= 3; ++i) {
    call(loaded, process, 2, i);
    machine.chip.core.schedule_after(soc::kSecond / 2, [this] {
      EXPECT_TRUE(host.is_asleep());
      machine.wake();
    });
    EXPECT_EQ(host.send_command(CVRB_CMD_SUSPEND).acknowledgement, kDone);
    EXPECT_EQ(statuses_of(i), (Statuses{kCallStarted, kCallDone}));
    EXPECT_FALSE(machine.engine.has_power());
  }
  call(loaded, process, 2, 4);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(statuses_of(4), (Statuses{kCallStarted, kCallDone}));

  const host::Buffer command = machine.session.memory.allocate(sizeof(CommandHeader));
  command.at<CommandHeader>().id = CVRB_CMD_POWER_DOWN;
  EXPECT_THROW(host.exchange({command.address, sizeof(CommandHeader), sizeof(CommandHeader)}),
               std::runtime_error);
  EXPECT_TRUE(host.is_asleep());
}

// While the firmware sleeps, the host returns the messages about the first calls, and the doorbell is lost. Without the
// returned messages, the firmware cannot send others.
TEST_F(NeuralEngine, CallsEndEvenIfTheHostReadsEventsDuringSleep) {
  const u32 loaded = load_tasks(1), process = create_process(loaded);
  host.set_event_reading_suspended(true);
  for (u64 i = 1; i <= 6; ++i) call(loaded, process, 2, i);
  machine.chip.core.schedule_after(5 * soc::kMillisecond, [this] {
    EXPECT_TRUE(host.is_asleep());
    host.set_event_reading_suspended(false);
    machine.wake();
  });
  EXPECT_EQ(host.send_command(CVRB_CMD_SUSPEND).acknowledgement, kDone);
  machine.session.run_for(soc::kMillisecond);
  for (u64 i = 1; i <= 6; ++i) EXPECT_EQ(statuses_of(i), (Statuses{kCallStarted, kCallDone})) << i;
}

// The first address is too low: it belongs to the host's memory, and the chip's devices are above that. The second one
// is not aligned, and the third one is at the end of the address space.
TEST_F(NeuralEngine, IgnoresInvalidPowerRegisterAddressesFromTheHost) {
  for (const u64 address : {u64{0x4000}, chip::kNeuralPowerDomainsAddress + 1, ~u64{0xF}}) {
    SCOPED_TRACE(address);
    EXPECT_EQ(host.send_command(CVRB_CMD_SET_VRB_PMU_BASE2, PowerManagerAddress{address}).acknowledgement,
              kDone);
    EXPECT_TRUE(machine.engine.has_power());
  }
  send_power_manager();
  EXPECT_FALSE(machine.engine.has_power());
}

// On a real chip, an access to the engine without power can block the core before anything explains the reason.
TEST_F(NeuralEngine, IsNotAccessedIfItHasLostPowerUnexpectedly) {
  machine.power_domains.write(0, 4, 0x3F0);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_THROW(send_power_manager(), std::runtime_error);
  EXPECT_NE(host.texts.find("0xFF == (powerstatus & 0xFF)"), std::string::npos) << host.texts;
}

TEST_F(NeuralEngine, SettingsSurviveASuspendOfTheFirmware) {
  constexpr u64 kTunable = 0x14008;
  const u64 tunable = machine.engine.read(kTunable, 4);
  EXPECT_NE(tunable, 0u);
  machine.chip.core.schedule_after(soc::kMillisecond, [this] { machine.wake(); });
  EXPECT_EQ(host.send_command(CVRB_CMD_SUSPEND).acknowledgement, kDone);
  EXPECT_EQ(machine.engine.read(kTunable, 4), tunable);
}

// The failing calls occupy all slots of a queue, which other calls need afterwards.
TEST_F(NeuralEngine, AnErrorEndsOnlyItsOwnCall) {
  const host::NeuralProgram wrong(
      machine.session.memory,
      host::NeuralProgramFile(
          {.operations = {{.tasks = std::vector<host::NeuralTask>(2), .bars = {{1, 10}, {2, 11}}}}}));
  const u32 bad = load(wrong), good = load_tasks(30);
  const u32 culprit = create_process(bad), other = create_process(good);
  machine.engine.compute = {};
  call(good, other, 7, 1);
  for (u64 i = 2; i <= 4; ++i) call(bad, culprit, 7, i);
  for (u64 i = 5; i <= 7; ++i) call(good, other, 7, i);
  // Enough for the four valid calls, which take 300 us each, even if the failing calls restart some of them.
  machine.session.run_for(3 * soc::kMillisecond);
  for (u64 i = 1; i <= 7; ++i)
    EXPECT_EQ(statuses_of(i), (Statuses{kCallStarted, i >= 2 && i <= 4 ? kCallFailed : kCallDone})) << i;
}

// A call that writes to its own input would calculate a wrong result if it were restarted.
TEST_F(NeuralEngine, AnErrorDoesNotRestartTheNextCall) {
  constexpr u32 kTasks = 30;
  const host::NeuralProgram wrong(
      machine.session.memory,
      host::NeuralProgramFile(
          {.operations = {{.tasks = std::vector<host::NeuralTask>(2), .bars = {{1, 10}, {2, 11}}}}}));
  const u32 bad = load(wrong), good = load_tasks(kTasks);
  const u32 culprit = create_process(bad), other = create_process(good);
  u32 started_tasks = 0;
  machine.engine.hangs = [&](const soc::EngineRun& run) {
    if (run.bars[0]) ++started_tasks;  // only the valid program has this address
    return false;
  };
  machine.engine.compute = {};
  call(bad, culprit, 7, 1);
  call(good, other, 7, 2);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallFailed}));
  EXPECT_EQ(statuses_of(2), (Statuses{kCallStarted, kCallDone}));
  EXPECT_EQ(started_tasks, kTasks);
}

TEST_F(NeuralEngine, RefusesDescriptorsWithoutAHeader) {
  const u32 good = load_tasks(3), other = create_process(good);
  u64 uuid = 0;
  for (u32 size = 4; size < 28; size += 4) {
    SCOPED_TRACE(size);
    host::NeuralProgramFile file({.operations = {{.tasks = std::vector<host::NeuralTask>(1)}}});
    file.property(0).size = size;
    const u32 bad = load(host::NeuralProgram(machine.session.memory, file));
    ASSERT_NE(bad, kNoId);
    call(bad, create_process(bad), 7, ++uuid);
    call(good, other, 7, 100 + uuid);
    machine.session.run_for(soc::kMillisecond);
    EXPECT_EQ(statuses_of(uuid), Statuses{kCallFailed});
    EXPECT_EQ(statuses_of(100 + uuid), (Statuses{kCallStarted, kCallDone}));
  }
}

TEST_F(NeuralEngine, RunsQueuedCallsWithoutAGap) {
  const u32 loaded = load_tasks(20), process = create_process(loaded);
  for (u64 i = 1; i <= 6; ++i) call(loaded, process, 2, i);
  machine.session.run_for(5 * soc::kMillisecond);
  const auto& runs = machine.engine.runs;
  ASSERT_EQ(runs.size(), 6u);
  for (u32 i = 1; i < runs.size(); ++i) EXPECT_EQ(runs[i].started, runs[i - 1].ended);
}

TEST_F(NeuralEngine, AnAbortAffectsOnlyItsOwnCalls) {
  const u32 loaded = load_tasks(100), victim = create_process(loaded), other = create_process(loaded);
  host.send_command(CVRB_CMD_TRACE_ENABLE, TraceEnable{1 << 2});
  call(loaded, victim, 7, 1);  // shares its queue with the next call
  call(loaded, other, 7, 2);
  for (u64 i = 3; i <= 6; ++i) call(loaded, victim, 7, i);
  call(loaded, other, 5, 7);
  EXPECT_EQ(terminate(loaded, victim), kDone);
  machine.session.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallDone}));  // already running, so it was not aborted
  for (u64 i = 3; i <= 6; ++i) EXPECT_EQ(statuses_of(i), Statuses{kCallFailed}) << i;
  for (const u64 i : {2, 7}) EXPECT_EQ(statuses_of(i), (Statuses{kCallStarted, kCallDone})) << i;
  machine.session.run_for(20 * soc::kMillisecond);
  EXPECT_GT(count_points(0x204), 0);
  EXPECT_EQ(count_points(0x204), count_points(0x205));
}

// An abort raises the priority of its queue. If that fails, the aborted call could wait for any length of time.
TEST_F(NeuralEngine, ImageStopsIfAQueueKeepsItsPriority) {
  constexpr u64 kQueue0Priority = chip::kNeuralEngineAddress + 0x1E010;
  struct : soc::Device {
    u64 read(u64, int) override { return 1; }
    void write(u64, int, u64) override {}
  } stuck;
  machine.chip.core.add_device(kQueue0Priority, 4, stuck);
  const u32 loaded = load_tasks(100), victim = create_process(loaded), other = create_process(loaded);
  call(loaded, victim, 7, 1);
  call(loaded, other, 7, 2);
  EXPECT_THROW(terminate(loaded, victim), std::runtime_error);
  EXPECT_NE(host.texts.find("tqPrty.f.TQPriority == flushQueuePriority"), std::string::npos) << host.texts;
}

// With `ends_networks`, the engine completes the current network before it aborts others.
TEST_F(NeuralEngine, AbortingAWaitingCallLetsTheRunningNetworkFinish) {
  machine.engine.ends_networks = true;
  const u32 long_one = load_tasks(30'000), loaded = load_tasks(3);  // the first network runs for 300 ms
  const u32 other = create_process(long_one), victim = create_process(loaded);
  call(long_one, other, 2, 1);
  call(loaded, victim, 7, 2);
  EXPECT_EQ(terminate(loaded, victim), kDone);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallDone}));
  EXPECT_EQ(statuses_of(2), (Statuses{kCallStarted, kCallFailed}));
}

// The hung network is either alone in its queue, or shares the queue with another call, which must not be affected.
TEST_F(NeuralEngine, HungNetworksCanBeAborted) {
  for (const bool has_neighbour : {false, true}) {
    SCOPED_TRACE(has_neighbour);
    const u32 loaded = load_tasks(3), hung = create_process(loaded), other = create_process(loaded);
    const u64 first = has_neighbour ? 10 : 20;
    u32 left = 1;
    machine.engine.hangs = [&](const soc::EngineRun&) { return left && left--; };
    call(loaded, hung, 7, first);
    if (has_neighbour) call(loaded, other, 7, first + 1);
    machine.session.run_for(10 * soc::kMillisecond);
    EXPECT_EQ(statuses_of(first), Statuses{kCallStarted});
    EXPECT_EQ(terminate(loaded, hung), kDone);
    machine.session.run_for(10 * soc::kMillisecond);
    EXPECT_EQ(statuses_of(first), (Statuses{kCallStarted, kCallFailed}));
    EXPECT_EQ(statuses_of(first + 1), has_neighbour ? (Statuses{kCallStarted, kCallDone}) : Statuses());
    call(loaded, other, 7, first + 2);
    machine.session.run_for(10 * soc::kMillisecond);
    EXPECT_EQ(statuses_of(first + 2), (Statuses{kCallStarted, kCallDone}));
  }
}

// While the firmware aborts another call, the engine reports the end of its network, but it does not become idle.
TEST_F(NeuralEngine, MayHangAfterTheEndOfANetwork) {
  const u32 loaded = load_tasks(3), process = create_process(loaded), victim = create_process(loaded);
  u32 left = 1;
  machine.engine.hangs = [&](const soc::EngineRun&) { return left && left--; };
  call(loaded, process, 2, 1);
  call(loaded, victim, 7, 2);
  machine.chip.core.schedule_after(soc::kMillisecond,
                                   [this] { machine.engine.push_event(soc::NeuralEngine::kFinished, 1, 2); });
  EXPECT_EQ(terminate(loaded, victim), kDone);
  call(loaded, process, 2, 3);
  machine.session.run_for(10 * soc::kMillisecond);
  for (const u64 i : {1, 3}) EXPECT_EQ(statuses_of(i), (Statuses{kCallStarted, kCallDone})) << i;
}

TEST_F(NeuralEngine, TracesTheEndOfAbortedNetworks) {
  const u32 loaded = load_tasks(3), process = create_process(loaded);
  host.send_command(CVRB_CMD_TRACE_ENABLE, TraceEnable{1 << 2});
  machine.engine.hangs = [](const soc::EngineRun&) { return true; };
  for (const u64 i : {1, 2}) call(loaded, process, 7, i);
  EXPECT_EQ(terminate(loaded, process), kDone);
  machine.session.run_for(20 * soc::kMillisecond);
  EXPECT_EQ(count_points(0x201), 2);
}

// The firmware runs the call once for the host, then repeats it without reports to the host, and finally runs it again
// to report the call's end.
TEST_F(NeuralEngine, CanRepeatCalls) {
  constexpr u32 kRepeatCount = 0x1101, kTimes = 20;
  const u32 loaded = load_tasks(2), process = create_process(loaded);
  set_property(kRepeatCount, kTimes);
  for (u64 i = 1; i <= 2; ++i) {
    call(loaded, process, 2, i);
    EXPECT_EQ(host.send_command(CVRB_CMD_STOP).acknowledgement, kDone);
    EXPECT_EQ(machine.engine.runs.size(), i * (kTimes + 2));
    EXPECT_EQ(statuses_of(i), (Statuses{kCallStarted, kCallDone}));
  }
  set_property(kRepeatCount, 8);
  for (u64 i = 4; i <= 9; ++i) call(loaded, process, 2, i);
  EXPECT_EQ(host.send_command(CVRB_CMD_STOP).acknowledgement, kDone);
  for (u64 i = 4; i <= 9; ++i) EXPECT_EQ(statuses_of(i), (Statuses{kCallStarted, kCallDone})) << i;

  // If a run hangs, the stop command fails, and the host has to terminate the process.
  u32 left = 5;
  machine.engine.hangs = [&](const soc::EngineRun&) { return left && !--left; };
  call(loaded, process, 2, 3);
  EXPECT_EQ(host.send_command(CVRB_CMD_STOP).acknowledgement, kFailed);
  EXPECT_EQ(terminate(loaded, process), kDone);
  EXPECT_EQ(statuses_of(3), (Statuses{kCallStarted, kCallFailed}));
  EXPECT_EQ(host.send_command(CVRB_CMD_STOP).acknowledgement, kDone);
}

TEST_F(NeuralEngine, DoesNotLogACallAsDoneIfARepetitionHangs) {
  constexpr u32 kRepeatCount = 0x1101, kResetMode = 4610;
  const u32 loaded = load_tasks(1), process = create_process(loaded);
  host.send_command(CVRB_CMD_TRACE_ENABLE, TraceEnable{1 << 2});
  set_property(kResetMode, 1);
  set_property(kRepeatCount, 2);
  u32 left = 3;  // the third run hangs: the host's call runs once and is then repeated twice
  machine.engine.hangs = [&](const soc::EngineRun&) { return left && !--left; };
  host.texts.clear();
  call(loaded, process, 2, 1);
  machine.session.run_for(2050 * soc::kMillisecond);  // the engine's time-out is 2 s
  EXPECT_NE(host.texts.find("Got an event from the QTXEngine : 0 0 0 3 \n"), std::string::npos) << host.texts;
  EXPECT_EQ(host.texts.find("Signal one batch done"), std::string::npos) << host.texts;
  // The trace shows that each event's callback has returned.
  EXPECT_GT(count_points(0x21E), 0);
  EXPECT_EQ(count_points(0x21E), count_points(0x21F));
}

// The repetitions would take years, and the last calls find no free slot before the first one has ended.
TEST_F(NeuralEngine, CanBeStoppedWhileItRepeatsACall) {
  constexpr u32 kRepeatCount = 0x1101, kCalls = 125;
  const u32 loaded = load_tasks(500), process = create_process(loaded);  // each run takes 5 ms
  set_property(kRepeatCount, 0xFFFF'FFFF);
  for (u64 i = 1; i <= kCalls; ++i) call(loaded, process, 2, i);
  EXPECT_EQ(host.send_command(CVRB_CMD_STOP).acknowledgement, kDone);
  for (u64 i = 1; i <= kCalls; ++i) ASSERT_EQ(statuses_of(i), (Statuses{kCallStarted, kCallDone})) << i;
}

struct LongNetworks : NeuralEngine {
  static constexpr soc::Time kDuration = 2700 * soc::kMillisecond;
  static constexpr u32 kTasks = 45;
  LongNetworks() { machine.engine.task_time = kDuration / kTasks; }
  const u32 loaded = load_tasks(kTasks), process = create_process(loaded);
};

TEST_F(LongNetworks, AreCompletedBeforeAStop) {
  call(loaded, process, 2, 1);
  EXPECT_EQ(host.send_command(CVRB_CMD_STOP).acknowledgement, kDone);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallDone}));
}

TEST_F(LongNetworks, CompleteAllRequestedRepetitions) {
  constexpr u32 kTimes = 10;
  set_property(0x1101, kTimes);
  call(loaded, process, 2, 1);
  machine.session.run_for((kTimes + 3) * kDuration);
  EXPECT_EQ(machine.engine.runs.size(), kTimes + 2);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallDone}));
}

TEST_F(LongNetworks, AreNotRestartedWhenALaterCallIsAborted) {
  const u32 victim = create_process(loaded);
  call(loaded, process, 2, 1);
  call(loaded, victim, 2, 2);
  machine.session.run_for(2500 * soc::kMillisecond);
  EXPECT_EQ(terminate(loaded, victim), kDone);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallDone}));
  EXPECT_EQ(statuses_of(2), (Statuses{kCallStarted, kCallFailed}));
  EXPECT_EQ(machine.engine.aborted, 1u);
}

// The engine has reported the end of the run, and then hangs.
TEST_F(NeuralEngine, IsResetIfItDoesNotBecomeIdle) {
  const u32 loaded = load_tasks(3), process = create_process(loaded);
  u32 left = 1;
  machine.engine.hangs = [&](const soc::EngineRun&) { return left && left--; };
  call(loaded, process, 2, 1);
  machine.session.run_for(soc::kMillisecond);
  machine.engine.push_event(soc::NeuralEngine::kFinished, 1, 2);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallDone}));
  send_power_manager();
  EXPECT_EQ(host.send_command(CVRB_CMD_STOP).acknowledgement, kDone);
  EXPECT_FALSE(machine.engine.has_power());
  call(loaded, process, 2, 2);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(statuses_of(2), (Statuses{kCallStarted, kCallDone}));
}

TEST_F(NeuralEngine, InterruptsWithoutAnEventEnd) {
  constexpr u64 kStatus = 0x1D068;
  constexpr u32 kEventsPending = 2, kDebugEventsPending = 4;
  machine.engine.set_status(kEventsPending | kDebugEventsPending);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.engine.read(kStatus, 4), 0u);
}

TEST_F(NeuralEngine, UnknownEventsFromTheEngineAreIgnored) {
  const u32 loaded = load_tasks(3), process = create_process(loaded);
  for (u32 network = 0; network < 256; network += 5)
    for (u32 type = 0; type < 16; ++type) {
      machine.engine.push_event(soc::NeuralEngine::Event{type}, network, network * type);
      machine.engine.push_debug_event(type, network, network);
      machine.session.run_for(10 * soc::kMicrosecond);
    }
  call(loaded, process, 2, 1);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallDone}));
}
}  // namespace
