// needs: images/neuralfw
// The whole way of a program: loading it, calling its procedures, and reporting their ends.
#include "tests/neural/programs.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "host/neural/debugger.h"

namespace {
TEST_F(NeuralPrograms, RunAndReportACall) {
  const host::NeuralProgram program(machine.session.memory, 3);
  const u32 loaded = load(program), process = create_process(loaded);
  input.at<u8>(7) = 41;
  EXPECT_EQ(call(loaded, process, 2, 0x1234'5678'9ABC), kDone);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(statuses_of(0x1234'5678'9ABC), (Statuses{kCallStarted, kCallDone}));
  EXPECT_EQ(output.at<u8>(7), 42u);
  ASSERT_EQ(machine.engine.runs.size(), 1u);
  EXPECT_EQ(machine.engine.runs[0].queue, 5u);
  EXPECT_EQ(machine.engine.runs[0].descriptor_count, 3u);
}

TEST_F(NeuralPrograms, CallMayEndAfterItsLastBuffer) {
  const u32 loaded = load(host::NeuralProgram(machine.session.memory, 1)), process = create_process(loaded);
  const ProcedureCall call = host::NeuralProgramCall{loaded, process, 2, 1, input.address, output.address};
  constexpr u64 kLength = offsetof(ProcedureCall, buffers) + 2 * sizeof(ProgramBuffer),
                kCommandLength = sizeof(CommandHeader) + kLength;
  const host::Buffer buffer = machine.session.memory.allocate(kCommandLength);
  buffer.at<CommandHeader>() = {0, CVRB_CMD_PROCEDURE_CALL, 0};
  std::copy_n(std::as_bytes(std::span(&call, 1)).begin(), kLength, &buffer.bytes[sizeof(CommandHeader)]);
  host.exchange({buffer.address, kCommandLength, kCommandLength});
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(statuses_of(1), (Statuses{kCallStarted, kCallDone}));
}

// The host places commands, buffers and lent memory next to each other, in the same pages.
struct NeuralPackedMemory : testing::TestWithParam<u64> {};
INSTANTIATE_TEST_SUITE_P(, NeuralPackedMemory, testing::Values(4096, 4));
TEST_P(NeuralPackedMemory, ProcedureCallsSucceedIfBuffersSharePages) {
  struct Programs : NeuralPrograms {
    using NeuralPrograms::NeuralPrograms;
    void TestBody() override {}
  } programs([](host::NeuralHost& host) { host.packing = GetParam(); });
  const u32 loaded = programs.load(host::NeuralProgram(programs.machine.session.memory, 3));
  for (u64 i = 1; i <= 3; ++i) {
    const u32 process = programs.create_process(loaded);
    EXPECT_EQ(programs.call(loaded, process, 2, i), kDone);
    programs.machine.session.run_for(soc::kMillisecond);
    EXPECT_EQ(programs.statuses_of(i), (Statuses{kCallStarted, kCallDone}));
    if (i > 1) {
      EXPECT_EQ(programs.terminate(loaded, process), kDone);
    }
  }
}

// Three calls for each of the maximum number of processes, without a pause.
TEST_F(NeuralPrograms, AllCallsOfAllProcessesRun) {
  const host::NeuralProgram program(machine.session.memory, 1);
  const u32 loaded = load(program);
  std::vector<ProcedureCall> calls;
  for (u32 i = 0; i < 128; ++i) {
    const u32 process = create_process(loaded);
    for (u32 k = 0; k < 3; ++k)
      calls.push_back(
          host::NeuralProgramCall{loaded, process, 2 + k, calls.size(), input.address, output.address});
  }
  host.send_commands(CVRB_CMD_PROCEDURE_CALL, std::span<const ProcedureCall>(calls));
  machine.session.run_for(20 * soc::kMillisecond);
  EXPECT_EQ(std::ranges::count(host.events, kCallDone, &ProgramEvent::status),
            static_cast<long>(calls.size()));
  EXPECT_EQ(std::ranges::count(host.events, kCallFailed, &ProgramEvent::status), 0);
}

// As soon as the firmware has answered a debug query, the host lends the query's memory to the firmware again, for a
// new process. The debug agent must therefore unmap the memory before it answers. Events of the engine keep the
// firmware busy, so that the agent could not do this in time after the answer.
TEST_F(NeuralPrograms, AProcessCanBeCreatedRightAfterADebugQuery) {
  const u32 loaded = load(host::NeuralProgram(machine.session.memory, 1));
  machine.platform.on_doorbells = [this, hear = machine.platform.on_doorbells](u32 doorbells) {
    constexpr u32 kUnknownNetwork = 200, kEvents = 60;
    if (doorbells & (1 << kDebugChannel | 1 << kMemoryChannel))
      for (u32 i = 0; i < kEvents; ++i)
        machine.engine.push_event(soc::NeuralEngine::kFinished, kUnknownNetwork, i);
    hear(doorbells);
  };
  host::NeuralDebugger(machine.session, host).text(neural_debug::kBufferPools);
  EXPECT_NE(create_process(loaded), kNoId);
}

TEST_F(NeuralPrograms, TracePointsAreSentAfter10MillisecondsAtTheLatest) {
  const host::NeuralProgram program(machine.session.memory, 1);
  load(program);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_TRUE(host.trace_points.empty());
  host.send_command(CVRB_CMD_TRACE_ENABLE, TraceEnable{1 << 1});
  u32 expected = 0;
  const auto load_and_unload = [&] {
    EXPECT_EQ(unload(load(program)), kDone);
    expected += 4;
  };
  load_and_unload();
  EXPECT_TRUE(host.trace_points.empty());
  machine.session.run_for(11 * soc::kMillisecond);
  ASSERT_EQ(host.trace_points.size(), expected);
  for (u16 code = 0; code < 4; ++code) EXPECT_EQ(host.trace_points[code].point, 1 << 8 | code);
  EXPECT_EQ(host.trace_points[1].values[0], 1u);
  for (int i = 0; i < 100; ++i) load_and_unload();
  machine.session.run_for(soc::kMillisecond);
  EXPECT_GE(host.trace_points.size(), expected - TraceGroup::kMaxPoints);
  machine.session.run_for(20 * soc::kMillisecond);
  EXPECT_EQ(host.trace_points.size(), expected);
}

// Two processes make calls of every priority, sometimes more than allowed; now and then one of them is terminated
// during its calls.
TEST_F(NeuralPrograms, HostReceivesExactlyOneResultForEachCall) {
  std::mt19937 random(1);
  const host::NeuralProgram program(machine.session.memory, 2);
  const u32 loaded = load(program);
  u32 processes[] = {create_process(loaded), create_process(loaded)};
  u64 uuid = 0;
  for (int round = 0; round < 30; ++round) {
    for (u32 i = random() % 20; i > 0; --i)
      EXPECT_EQ(call(loaded, processes[random() % 2], 2 + random() % 6, ++uuid), kDone);
    if (random() % 4) continue;
    u32& process = processes[random() % 2];
    EXPECT_EQ(terminate(loaded, process), kDone);
    process = create_process(loaded);
  }
  machine.session.run_for(10 * soc::kMillisecond);
  ASSERT_GT(uuid, 100u);
  u32 failed = 0;
  for (u64 i = 1; i <= uuid; ++i) {
    const Statuses statuses = statuses_of(i);
    failed += statuses == Statuses{kCallFailed};
    EXPECT_TRUE(statuses == Statuses{kCallFailed} || statuses == (Statuses{kCallStarted, kCallDone}) ||
                statuses == (Statuses{kCallStarted, kCallFailed}))
        << i;
  }
  EXPECT_EQ(machine.engine.runs.size() + machine.engine.aborted + failed, uuid);
  EXPECT_EQ(unload(loaded), kFailed);
  for (const u32 process : processes) terminate(loaded, process);
  EXPECT_EQ(unload(loaded), kDone);
  EXPECT_EQ(host.allocations.size(), initial_allocations);
}

TEST_F(NeuralPrograms, UrgentCallsOvertakeOthers) {
  const host::NeuralProgram program(machine.session.memory, 50);
  const u32 loaded = load(program), patient = create_process(loaded), urgent = create_process(loaded);
  for (u64 i = 1; i <= 4; ++i) call(loaded, patient, 7, i);
  call(loaded, urgent, 2, 5);
  machine.session.run_for(10 * soc::kMillisecond);
  std::vector<u64> ends;
  for (const ProgramEvent& event : host.events)
    if (event.status == kCallDone) ends.push_back(event.uuid);
  EXPECT_EQ(ends, (std::vector<u64>{1, 5, 2, 3, 4}));
}

// In dummy mode, the firmware answers commands about programs without executing them, to test host drivers.
TEST_F(NeuralPrograms, DummyModeAnswersLoadCommandsWithoutLoadingPrograms) {
  const host::NeuralProgram program(machine.session.memory, 1);
  constexpr u32 kDummyMode = 0xA0;
  for (const bool dummy : {true, false}) {
    set_property(kDummyMode, dummy);
    ProgramLoadCommand record = program.record;
    record.program = 77;
    const auto answer = host.send_command(CVRB_CMD_LOAD_PROGRAM, record);
    EXPECT_EQ(answer.acknowledgement, dummy ? kRefused : kDone);
    EXPECT_EQ(answer.record.program, dummy ? 77u : 0u);
  }
}

TEST_F(NeuralPrograms, HostCannotChangeTheDataStreamIdAfterLoadingAProgram) {
  const auto set_stream = [&] {
    return host.send_command(CVRB_CMD_DSID_SET, DataStreamId{1}).acknowledgement;
  };
  EXPECT_EQ(set_stream(), kDone);
  const u32 loaded = load(host::NeuralProgram(machine.session.memory, 1));
  unload(loaded);
  EXPECT_EQ(set_stream(), kFailed);
  host.send_command(CVRB_CMD_START);
  EXPECT_EQ(set_stream(), kDone);
}
}  // namespace
