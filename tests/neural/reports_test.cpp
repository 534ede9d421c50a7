// needs: images/neuralfw
// The firmware notifies the host when a call ends. It can also send statistics, debug events, listings and trace
// points.
#include <set>

#include "host/neural/debugger.h"
#include "host/text.h"
#include "neural/protocol/statistics.h"
#include "tests/neural/programs.h"

namespace {
struct NeuralReports : NeuralPrograms {
  void call_with_statistics(u32 program, u32 process, u64 uuid, const host::Buffer& statistics, u64 size) {
    ProcedureCall call = host::NeuralProgramCall{program, process, 3, uuid, input.address, output.address};
    call.statistics.valid = 1;
    call.statistics.address = statistics.address;
    call.statistics.size = size;
    host.send_command(CVRB_CMD_PROCEDURE_CALL, call);
    machine.session.run_for(soc::kMillisecond);
  }
  const u32 loaded = load(host::NeuralProgram(machine.session.memory, 3)), process = create_process(loaded);
};

TEST_F(NeuralReports, StatisticsContainAsManyDebugEventsAsFit) {
  constexpr u64 kEvents = 52, kRecord = 20;
  const host::Buffer statistics = machine.session.memory.allocate(1000);
  // There are four events: the start and the end of the first task and of the last one. `room` is the number of events
  // that fit into the statistics.
  for (const u32 room : {0u, 1u, 3u, 4u, 10u}) {
    SCOPED_TRACE(room);
    std::ranges::fill(statistics.bytes, std::byte{0xEE});
    call_with_statistics(loaded, process, 77, statistics, kEvents + room * kRecord);
    const auto& head = statistics.at<CallStatistics>();
    EXPECT_EQ(head.version, 0x0101);
    EXPECT_EQ(head.unused, 0xEEEE);
    EXPECT_EQ(head.uuid, 77u);
    EXPECT_EQ(head.priority, 3u);
    EXPECT_EQ(head.events, 40u);
    EXPECT_EQ(head.events_size, 12 + room * kRecord);
    const auto& area = statistics.at<DebugEventArea>(40);
    EXPECT_EQ(area.capacity, room);
    EXPECT_EQ(area.seen, room ? 4u : 0u);
    EXPECT_EQ(area.recorded, std::min(room, 4u));
    const u32 tasks[] = {0, 0, 2, 2}, types[] = {3, 5, 3, 5};
    for (u32 i = 0; i < area.recorded; ++i) {
      const auto& record = statistics.at<DebugEventRecord>(kEvents + i * kRecord);
      EXPECT_EQ(record.task, tasks[i]);
      EXPECT_EQ(record.type, types[i]);
    }
    EXPECT_EQ(statistics.bytes[kEvents + room * kRecord], std::byte{0xEE});
  }
  call_with_statistics(loaded, process, 78, statistics, kEvents - 1);
  EXPECT_EQ(statuses_of(78), Statuses{kCallFailed});
}

TEST_F(NeuralReports, CallsThatNeverStartHaveNoDebugEvents) {
  constexpr u64 kSize = 152;  // room for five events
  machine.engine.hangs = [](const soc::EngineRun&) { return true; };
  for (const u64 uuid : {1, 2}) call(loaded, process, 3, uuid);  // occupies both slots of the queue
  const u32 waiting = create_process(loaded);
  const host::Buffer statistics = machine.session.memory.allocate(kSize);
  std::ranges::fill(statistics.bytes, std::byte{0xEE});
  call_with_statistics(loaded, waiting, 3, statistics, kSize);
  EXPECT_EQ(terminate(loaded, waiting), kDone);
  EXPECT_EQ(statuses_of(3), Statuses{kCallFailed});
  const auto& area = statistics.at<DebugEventArea>(sizeof(CallStatistics));
  EXPECT_EQ(area.capacity, 5u);
  EXPECT_EQ(area.seen, 0u);
  EXPECT_EQ(area.recorded, 0u);
}

// The engine hangs in the call. When the host aborts another call of the same queue, the firmware resets the engine and
// starts the first call again.
TEST_F(NeuralReports, StatisticsOfARestartedCallContainOnlyItsLastRun) {
  constexpr u64 kSize = 132;  // room for the four events of a run
  const host::Buffer statistics = machine.session.memory.allocate(kSize);
  u32 left = 1;
  machine.engine.hangs = [&](const soc::EngineRun&) { return left && left--; };
  call_with_statistics(loaded, process, 1, statistics, kSize);
  const u32 victim = create_process(loaded);
  call(loaded, victim, 3, 2);
  EXPECT_EQ(terminate(loaded, victim), kDone);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallDone}));
  EXPECT_EQ(statistics.at<DebugEventArea>(sizeof(CallStatistics)).seen, 4u);
  EXPECT_EQ(statistics.at<DebugEventRecord>(52 + 3 * sizeof(DebugEventRecord)).task, 2u);
}

TEST_F(NeuralReports, DebugEventsComeBeforeTheEndOfTheCall) {
  machine.engine.compute = [this](const soc::EngineRun& run) {
    machine.engine.push_debug_event(10, run.network, 7);
    machine.engine.push_debug_event(12, run.network, 8);
    machine.engine.push_debug_event(12, run.network, 9);
  };
  std::size_t events_before = 0;
  host.on_event = [&](const ProgramEvent& event) {
    if (event.status == kCallDone) events_before = host.debug_events.size();
  };
  call(loaded, process, 2, 5);
  machine.session.run_for(soc::kMillisecond);
  ASSERT_EQ(host.debug_events.size(), 2u);
  EXPECT_EQ(events_before, 2u);
  const u32 kinds[] = {0, 2}, tasks[] = {7, 8};
  for (u32 i = 0; i < 2; ++i) {
    EXPECT_EQ(host.debug_events[i].uuid, 5u);
    EXPECT_EQ(host.debug_events[i].kind, kinds[i]);
    EXPECT_EQ(host.debug_events[i].words[3], tasks[i]);
  }
}

TEST_F(NeuralReports, PrintsEachCallsEventsInTheRequestedFormat) {
  const struct {
    u32 mode;
    const char* text;
  } listings[] = {{1, "     2         End"},
                  {2, "******** Total time: "},
                  {3, "TD[    2],"},
                  {4, "TaskSwitchStat: 0 times for Net "},
                  {5, "     2           End"}};
  for (const auto& [mode, text] : listings) {
    SCOPED_TRACE(mode);
    set_property(4257, mode);
    host.texts.clear();
    call(loaded, process, 2, 1);
    machine.session.run_for(soc::kMillisecond);
    EXPECT_NE(host.texts.find(text), std::string::npos) << host.texts;
  }
  host.texts.clear();
  set_property(0x1301, 1);  // requests 50 MB for events
  // The only additional allocation is the process's memory, since the 50 MB replace the memory that was lent for events
  // before.
  EXPECT_EQ(host.allocations.size(), initial_allocations + 1);
  call(loaded, process, 2, 2);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(statuses_of(2), (Statuses{kCallStarted, kCallDone}));
  EXPECT_NE(host.texts.find("Total time: 720 ticks, 30 us"), std::string::npos) << host.texts;
}

// Each task starts at the time when the previous one ends.
TEST_F(NeuralReports, ListsTheEndOfATaskBeforeTheNextStart) {
  constexpr u32 kTasks = 10, kByTime = 2;
  set_property(kDebugEventFormat, kByTime);
  const u32 program = load(host::NeuralProgram(machine.session.memory, kTasks));
  call(program, create_process(program), 2, 1);
  machine.session.run_for(soc::kMillisecond);
  std::size_t position = 0;
  for (u32 task = 0; task < kTasks; ++task)
    for (const char* const event : {"Start", "End"}) {
      position = host.texts.find(host::print(" %5u       %7s ", task, event), position);
      ASSERT_NE(position, std::string::npos) << task << event << host.texts;
    }
}

TEST_F(NeuralReports, EventListsAreNotPrintedIfEventsWereDropped) {
  constexpr u32 kTasks = 100, kByTime = 2;  // 200 events, but room for only 192
  set_property(4257, kByTime);
  const u32 long_network = load(host::NeuralProgram(machine.session.memory, kTasks)),
            own = create_process(long_network);
  host.texts.clear();
  call(long_network, own, 2, 1);
  machine.session.run_for(2 * soc::kMillisecond);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallDone}));
  EXPECT_EQ(host.texts,
            "Debug event manager detected overflow number of perf events for TDs, max event number allowed: "
            "192\nIf perf event per TD is required, please use PROPERTY WRITE 0x1301\n");
}

TEST_F(NeuralReports, EventsAreRecordedEvenIfTheHostLendsNoMoreMemory) {
  host.allocatable_bytes = 0;
  set_property(0x1301, 1);
  set_property(4257, 5);
  call(loaded, process, 2, 1);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallDone}));
  EXPECT_NE(host.texts.find("Total time: 720 ticks, 30 us"), std::string::npos) << host.texts;
}

// The firmware reports the reset of a hung engine in a message. Before the host returns this message, it may terminate
// the process whose call has hung.
TEST_F(NeuralReports, AHungNetworkIsReported) {
  set_property(4610, 1);
  machine.engine.hangs = [](const soc::EngineRun&) { return true; };
  call(loaded, process, 2, 1);
  machine.session.run_for(1900 * soc::kMillisecond);
  EXPECT_TRUE(host.resets.empty());
  host.set_event_reading_suspended(true);
  machine.session.run_for(200 * soc::kMillisecond);
  ASSERT_EQ(host.resets.size(), 1u);
  EXPECT_EQ(host.resets[0].flags, 3u);
  EXPECT_EQ(host.resets[0].count, 1u);
  EXPECT_EQ(host.resets[0].programs[0], loaded);
  EXPECT_EQ(terminate(loaded, process), kDone);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallFailed}));
}

// The firmware has seven messages, and can reuse each one only after the host has returned it.
TEST_F(NeuralReports, MessagesWaitForASlowHost) {
  constexpr u64 kMax = 7, kCalls = 30;
  host.set_event_reading_suspended(true);
  for (u64 i = 1; i <= kCalls; ++i) {
    call(loaded, process, 2, i);
    machine.session.run_for(soc::kMillisecond);
  }
  EXPECT_EQ(host.events.size(), kMax);
  host.set_event_reading_suspended(false);
  machine.session.run_for(soc::kMillisecond);
  ASSERT_EQ(host.events.size(), 2 * kCalls);
  for (u64 i = 0; i < 2 * kCalls; ++i) {
    EXPECT_EQ(host.events[i].uuid, i / 2 + 1);
    EXPECT_EQ(host.events[i].status, i % 2 ? kCallDone : kCallStarted);
  }
}

TEST_F(NeuralReports, TracePointsWaitForAFullGroupOrTheFlushTime) {
  host.send_command(CVRB_CMD_TRACE_ENABLE, TraceEnable{7});
  host.set_event_reading_suspended(true);
  call(loaded, process, 2, 1);
  machine.session.run_for(20 * soc::kMillisecond);  // twice the flush time
  const std::size_t first_group = host.trace_points.size();
  EXPECT_GT(first_group, 0u);
  call(loaded, process, 2, 2);
  machine.session.run_for(soc::kMillisecond);
  host.set_event_reading_suspended(false);  // the host now returns the message with the first group
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(host.trace_points.size(), first_group);
  machine.session.run_for(20 * soc::kMillisecond);
  EXPECT_EQ(host.trace_points.size(), 2 * first_group);
}

// When trace points have to wait for the host, the firmware logs this once for each full group, not for every further
// trace point.
TEST_F(NeuralReports, DoNotLogEachTracePointThatWaitsForTheHost) {
  host.send_command(CVRB_CMD_TRACE_ENABLE, TraceEnable{7});
  host.set_event_reading_suspended(true);
  host.texts.clear();
  for (u64 i = 1; i <= 25; ++i) {
    call(loaded, process, 2, i);
    machine.session.run_for(soc::kMillisecond);
  }
  u32 reported = 0;
  for (std::size_t at = 0; (at = host.texts.find("[Can't post]", at)) != std::string::npos; ++at) ++reported;
  EXPECT_GE(reported, 1u);
  EXPECT_LE(reported, 8u);

  host.set_event_reading_suspended(false);
  machine.session.run_for(100 * soc::kMillisecond);
  host.texts.clear();
  host.set_event_reading_suspended(true);
  for (u64 i = 30; i < 36; ++i) call(loaded, process, 2, i);
  machine.session.run_for(2 * soc::kMillisecond);
  // So far, the host has kept the firmware's messages, so that further ones had to wait. It now returns them once, and
  // keeps the messages that the firmware sends next.
  host.set_event_reading_suspended(false);
  host.set_event_reading_suspended(true);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(host.texts.find("[Can't post]"), std::string::npos);
  host.set_event_reading_suspended(false);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_GT(host.trace_points.size(), 4 * TraceGroup::kMaxPoints);
}

// While the host reads no messages, it sends as many valid calls as the firmware accepts, and also invalid ones. The
// firmware must still report the end of each call.
TEST_F(NeuralReports, IncludeTheEndOfEachCallEvenIfTheHostReadsSlowly) {
  constexpr u32 kProcesses = 40, kCallsOfEach = 8, kWrongCalls = 900;
  std::vector<ProcedureCall> calls;
  for (u32 i = 0; i < kProcesses; ++i) {
    const u32 own = create_process(loaded);
    for (u32 k = 0; k < kCallsOfEach; ++k)
      calls.push_back(
          host::NeuralProgramCall{loaded, own, 2 + k % 6, calls.size(), input.address, output.address});
  }
  const std::size_t right = calls.size();
  for (u32 i = 0; i < kWrongCalls; ++i)
    calls.push_back(host::NeuralProgramCall{loaded, 127, 2, calls.size(), input.address, output.address});
  host.set_event_reading_suspended(true);
  machine.chip.core.schedule_after(100 * soc::kMillisecond,
                                   [this] { host.set_event_reading_suspended(false); });
  host.send_commands(CVRB_CMD_PROCEDURE_CALL, std::span<const ProcedureCall>(calls));
  machine.session.run_for(200 * soc::kMillisecond);
  std::vector<u32> ends(calls.size());
  for (const ProgramEvent& event : host.events)
    if (event.status != kCallStarted) {
      ++ends.at(event.uuid);
      EXPECT_EQ(event.status == kCallDone, event.uuid < right) << event.uuid;
    }
  EXPECT_EQ(std::ranges::count(ends, 1u), static_cast<long>(calls.size()));
}

// The host can let the firmware check its access to the host's files. The firmware then copies five files a hundred
// times, to the folders ref0 to ref99.
TEST_F(NeuralReports, FirmwareCopiesHostFilesToTestItsFileAccess) {
  const std::pair<const char*, u32> files[] = {{"operationbuf.bin", 320},
                                               {"actionbuf.bin", 832},
                                               {"iobuf0.bin", 256000},
                                               {"iobuf1.bin", 1433600},
                                               {"iobuf2.bin", 200704}};
  for (const auto& [name, size] : files) {
    auto& file = host.files[name];
    file.resize(size);
    for (u32 i = 0; i < size; ++i) file[i] = static_cast<std::byte>(i * 7 + size);
  }
  host.send_command(CVRB_CMD_SET_VRB_RPC_CHECK_CMD, FileCheckRequest{1});
  ASSERT_TRUE(
      machine.session.run_until([&] { return host.files.contains("ref99/iobuf2.bin"); }, 10 * soc::kSecond));
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(host.files.size(), std::size(files) * 101);
  for (const auto& [name, size] : files)
    EXPECT_EQ(host.files[std::string("ref42/") + name], host.files[name]) << name;
  EXPECT_EQ(host.allocations.size(), initial_allocations + 1);

  // If "actionbuf.bin" is missing, the firmware ends the check of the host's files early, and then executes the next
  // call.
  host.files.erase("actionbuf.bin");
  host.send_command(CVRB_CMD_SET_VRB_RPC_CHECK_CMD, FileCheckRequest{1});
  call(loaded, process, 2, 1);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallDone}));
}

struct NeuralAddressOffset : NeuralPrograms {
  NeuralAddressOffset()
      : NeuralPrograms([](host::NeuralHost& host) { host.physical_base = 0x8'0000'0000; }) {}
};
TEST_F(NeuralAddressOffset, IsAddedToTheAddressesWhereTheHostFindsEvents) {
  const u32 loaded = load(host::NeuralProgram(machine.session.memory, 3)), process = create_process(loaded);
  for (u64 uuid = 1; uuid < 20; ++uuid) {  // more calls than there are slots for events
    call(loaded, process, 2, uuid);
    machine.session.run_for(soc::kMillisecond);
    EXPECT_EQ(statuses_of(uuid), (Statuses{kCallStarted, kCallDone}));
  }
}

struct NeuralTrace : testing::Test {
  static constexpr u32 kRecords = 1024, kRecordSize = 144;
  NeuralTrace() {
    constexpr u32 kTrace = 48;
    machine.host.arguments[kTrace] = 1;
    machine.session.boot();
    machine.session.run_for(soc::kMillisecond);
    for (const auto& [address, memory] : machine.host.allocations)
      if (memory.bytes.size() == kRecords * kRecordSize) records = memory;
  }
  // The texts are off at first, and only a debugger can switch them on: with a bit in the object's debug level.
  void enable_texts_of(const char* name) {
    const u64 level = host::NeuralDebugger(machine.session, machine.host).find(name)->handle + sizeof(u64);
    reinterpret_cast<u32&>(machine.chip.core.memory_seen_by_core(level, sizeof(u32)).front()) |= 1 << 30;
  }
  std::set<std::string> texts() const {
    std::set<std::string> texts;
    for (u32 i = 0; i < kRecords; ++i) texts.insert(&records.at<char>(i * kRecordSize + 16));
    return texts;
  }
  host::NeuralMachine machine;
  host::Buffer records;
};

TEST_F(NeuralTrace, CanBeWrittenToTheHostsMemory) {
  ASSERT_FALSE(records.bytes.empty());
  EXPECT_EQ(records.at<u32>(0), 0x8000'0001u);
  EXPECT_STREQ(&records.at<char>(16), "QTX Trace Buffer starts:\n");
  EXPECT_EQ(records.at<u32>(kRecordSize), 0x8000'0002u);
  machine.host.send_command(CVRB_CMD_CH_PROPERTY_WRITE, PropertyRecord{0, 0x1603, 20});
  EXPECT_STREQ(&records.at<char>(2 * kRecordSize + 16), "QTX_PROPERTY_VUXDAEMON_KTRACE_FLUSH_TIME 20");
}

TEST_F(NeuralTrace, ContainsPhysicalAddressesOfRegisters) {
  constexpr u64 kPowerManager = 0x2'3B70'0000;
  for (const char* name : {"Vx9TunableMgr", "PowerControl_Y59"}) enable_texts_of(name);
  machine.host.send_command(CVRB_CMD_SET_VRB_PMU_BASE2, PowerManagerAddress{kPowerManager});
  machine.host.send_command(CVRB_CMD_CH_PROPERTY_WRITE, PropertyRecord{0, kEnginePower, 1});
  machine.chip.core.schedule_after(soc::kSecond, [this] { machine.wake(); });
  machine.host.send_command(CVRB_CMD_SUSPEND);
  for (const char* text :
       {"PowerControlSet: Base 0x23b700000 index 0 : 0x3ff using 0 ms", "[18] addr:value=(0x229c14008:0x10)",
        "[0] addr=(0x229051c20) value=(0, 0x4000000000000, 0x4000000000000)"})
    EXPECT_TRUE(texts().contains(text)) << text;
}

TEST_F(NeuralTrace, ContainsThePendingInterruptsOfEachEvent) {
  enable_texts_of("QtxEngine");
  machine.engine.push_event(soc::NeuralEngine::kFinished, 1, 3);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_TRUE(texts().contains("[EventInfo] event 5 nid 1 tid 3 irq 2 aborted 0"));
}
}  // namespace
