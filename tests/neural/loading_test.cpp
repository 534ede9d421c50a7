// needs: images/neuralfw
// Loading programs and creating their processes.
#include <algorithm>

#include "host/text.h"
#include "tests/neural/programs.h"

namespace {
using host::NeuralProgramFile;
using host::NeuralTask;

struct Loading : NeuralPrograms {
  using NeuralPrograms::NeuralPrograms;
  host::NeuralProgram place(const NeuralProgramFile& file) { return {machine.session.memory, file}; }
  u32 statistics_size(u32 program, std::optional<u64> events = {}) {
    const StatisticsSize asked{program, 0, 0, events.value_or(0), events ? kHasDebugEventCountFlag : 0, 0};
    return host.send_command(CVRB_CMD_STATS_BUFFER_SIZE_GET, asked).record.size;
  }
  // Runs a procedure and returns what the engine has received, or nothing if the call has failed.
  std::optional<soc::EngineRun> run(ProcedureCall call) {
    static u64 uuid = 1000;
    call.uuid = ++uuid;
    const std::size_t before = machine.engine.runs.size();
    host.send_command(CVRB_CMD_PROCEDURE_CALL, call);
    machine.session.run_until(
        [&] { return !statuses_of(uuid).empty() && statuses_of(uuid).back() != kCallStarted; });
    if (statuses_of(uuid) == Statuses{kCallFailed}) return {};
    EXPECT_EQ(statuses_of(uuid), (Statuses{kCallStarted, kCallDone}));
    return machine.engine.runs.at(before);
  }
  ProcedureCall call_of(u32 program, u32 process, u32 procedure = 0) const {
    return host::NeuralProgramCall{program, process, 2, 0, input.address, output.address, procedure};
  }
  bool has_logged(std::string_view text) {
    machine.session.run_for(soc::kMillisecond);  // the host reads log texts later than the reply to a command
    return host.texts.find(text) != std::string::npos;
  }
};

struct SmallMemory : Loading {
  SmallMemory() : Loading([](host::NeuralHost& host) { host.extra_heap_size = 0; }) {}
};

std::vector<NeuralTask> tasks(u32 count, u32 size = 0) { return {count, NeuralTask{.size = size}}; }

const DescriptorHeader& header(const host::NeuralProgram& program, u32 index) {
  const auto& property = program.descriptors.at<TaskDescriptorProperty>(
      sizeof(TaskDescriptorSection) + index * sizeof(TaskDescriptorProperty));
  return program.text.at<DescriptorHeader>(property.offset);
}

TEST_F(Loading, LinksTheDescriptorsOfEachOperation) {
  NeuralProgramFile file({.operations = {{.tasks = tasks(3)}, {.tasks = tasks(1)}}});
  file.header(0).next = file.header(1).chain.next_size = 0;
  const host::NeuralProgram program = place(file);
  const u32 loaded = load(program);
  ASSERT_NE(loaded, kNoId);
  const struct {
    u32 events, debug_events;
    bool follows, is_last;
  } expected[] = {{0x2000, 0x1C68, false, false},
                  {0x2000, 0x1C00, true, false},
                  {0x2022, 0x1C68, true, true},
                  {0x2022, 0x1C68, false, true}};
  for (u32 i = 0; i < 4; ++i) {
    SCOPED_TRACE(i);
    const DescriptorHeader& head = header(program, i);
    EXPECT_EQ(head.events.word, expected[i].events);
    EXPECT_EQ(head.debug.word, expected[i].debug_events);
    EXPECT_EQ(head.identity.follows, expected[i].follows);
    EXPECT_EQ(head.identity.is_last, expected[i].is_last);
    EXPECT_EQ(head.identity.network, 1u);
    EXPECT_EQ(head.next, expected[i].is_last ? 0u : (i + 1) * 32u);
    EXPECT_EQ(head.chain.next_size, expected[i].is_last ? 0u : 28u / 4 - 1);
  }
  EXPECT_EQ(statistics_size(loaded), 52 + 20 * (6 + 3 + 6 + 6));
  EXPECT_EQ(statistics_size(loaded, 0), 52u);
  EXPECT_EQ(statistics_size(loaded + 1), 0u);

  set_property(4257, 1);  // from now on, the statistics have room for the events of every task
  EXPECT_EQ(statistics_size(load(program)), 52 + 20 * 4 * 6);

  // A wrong link is also logged if the same descriptor has another fault, for which the program is refused.
  file.header(0).identity.task = 7;
  host.texts.clear();
  EXPECT_EQ(load(place(file)), kNoId);
  EXPECT_TRUE(has_logged("TD Next Pointer is not consistent with TD Prop 0x0 0x20")) << host.texts;
}

TEST_F(Loading, LogsAllSectionsOnRequest) {
  const host::NeuralProgram program = place(NeuralProgramFile({.operations = {{.tasks = tasks(1)}}}));
  host.send_command(CVRB_CMD_PRINT_ENABLE, PrintSetting{1});
  load(program);
  EXPECT_TRUE(has_logged(host::print("textSection.buffer=%#llx, size=28\n", 0ull + program.text.address)));
  EXPECT_TRUE(has_logged("procPropSection.buffer=0x0, size=0\n"));
}

TEST_F(Loading, ChecksReadOnlyTaskDescriptorsWithoutChangingThem) {
  const NeuralProgramFile file({.operations = {{.tasks = tasks(10)}}});
  set_property(4260, 1);
  const host::NeuralProgram unchecked = place(file);
  EXPECT_EQ(statistics_size(load(unchecked)), 52 + 20 * 140);
  EXPECT_TRUE(std::ranges::equal(unchecked.text.bytes, file.text));

  set_property(4260, 0);
  const host::NeuralProgram complete = place(file);
  ASSERT_NE(load(complete), kNoId);
  const host::NeuralFileContent right(complete.text.bytes.begin(), complete.text.bytes.end());
  set_property(4260, 1);
  set_property(4265, 1);
  EXPECT_EQ(load(unchecked), kNoId);
  EXPECT_TRUE(has_logged("should be: 0x2000"));
  EXPECT_NE(load(complete), kNoId);

  const struct {
    const char* refusal;
    std::function<void(NeuralProgramFile&)> change;
  } cases[] = {
      {"outTd.r.Hdr2.f.Exceptions == 0", [](NeuralProgramFile& f) { f.header(3).events.exceptions = 1; }},
      {"outTd.r.Hdr0.f.EON == 0", [](NeuralProgramFile& f) { f.header(3).identity.is_last = 1; }},
      {"NextPointer == pbuf->prop[i+1].offset", [](NeuralProgramFile& f) { ++f.header(3).next; }},
      {"NextSize == (pbuf->prop[i+1].len/4 -1 )",
       [](NeuralProgramFile& f) { f.header(3).chain.next_size = 9; }},
      {"outTd.r.Hdr0.f.EON == 1", [](NeuralProgramFile& f) { f.header(9).identity.is_last = 0; }},
      {"outTd.r.Hdr5.f.NextPointer == 0", [](NeuralProgramFile& f) { f.header(9).next = 1; }},
      {"FINISH_EXECUTION is off", [](NeuralProgramFile& f) { f.header(9).events.log_events = 0x2002; }},
      {"BASE_ADDRESS_ERROR is off", [](NeuralProgramFile& f) { f.header(9).events.log_events = 0x22; }},
      {"Should not have extra", [](NeuralProgramFile& f) { f.header(9).events.log_events = 0x2023; }},
      {"LNID == 0", [](NeuralProgramFile& f) { f.header(0).identity.follows = 1; }},
      {"LNID == 1", [](NeuralProgramFile& f) { f.header(1).identity.follows = 0; }},
      {"TDProp: 7 vs 1", [](NeuralProgramFile& f) { f.header(1).identity.task = 7; }},
      {"should be: 0x1\n", [](NeuralProgramFile& f) { f.header(1).engine.cores = 3; }},
  };
  for (const auto& [refusal, change] : cases) {
    SCOPED_TRACE(refusal);
    NeuralProgramFile wrong = file;
    wrong.text = right;
    change(wrong);
    host.texts.clear();
    EXPECT_EQ(load(place(wrong)), kNoId);
    EXPECT_TRUE(has_logged(refusal)) << host.texts;
  }
  NeuralProgramFile silent = file;
  silent.text = right;
  silent.header(9).events.log_events = 0x2020;  // unlike the errors above, this value causes only a log entry
  EXPECT_NE(load(place(silent)), kNoId);
  EXPECT_TRUE(has_logged("QTX_TM_EVENT_COMMIT is off"));
}

TEST_F(Loading, FailsIfAProgramsOnlyOperationDoesNotCoverAllTasks) {
  NeuralProgramFile file({.operations = {{.tasks = tasks(10)}}});
  NeuralProgramFile::at<u32>(file.operations, 0) = 0;  // 0 means one operation
  const host::NeuralProgram none = place(file);
  EXPECT_NE(load(none), kNoId);
  EXPECT_EQ(none.operations.at<u32>(0), 1u);

  file.operation(0).first_descriptor = 3;
  file.operation(0).last_descriptor = 5;
  const host::NeuralProgram program = place(file);
  EXPECT_EQ(load(program), kNoId);
  set_property(4262, 0);  // disables the checks
  const u32 loaded = load(program), process = create_process(loaded);
  ASSERT_NE(process, kNoId);
  EXPECT_EQ(run(call_of(loaded, process))->descriptor_count, 10u);
  EXPECT_EQ(program.operations.at<Operation>(4).first_descriptor, 3u);
}

TEST_F(Loading, SimultaneousCallsDoNotOverwriteEachOthersDescriptors) {
  constexpr u32 kRoom = 2048;
  const NeuralProgramFile file(
      {.operations = {{.tasks = tasks(1, 300)},
                      {.tasks = tasks(1, 1500), .type = 1},
                      {.tasks = tasks(2, 1000), .bars = {{0, 1}, {1, 10}, {2, 11}, {5, 2}}}},
       .procedures = {{.operation = 0}, {.operation = 2}},
       .kernel = host::NeuralFileContent(100)});
  const host::NeuralProgram program = place(file);
  const u32 loaded = load(program);
  ASSERT_NE(loaded, kNoId);
  const auto before = host.allocations;
  const u32 process = create_process(loaded);
  ASSERT_EQ(host.allocations.size(), before.size() + 1);
  const auto lent = std::ranges::find_if(
      host.allocations, [&](const auto& allocation) { return !before.contains(allocation.first); });
  EXPECT_EQ(lent->second.bytes.size(), (8 * 3 * kRoom + 1024 + 0x3FFF) / 0x4000 * 0x4000);

  // Starts calls together; returns the addresses of their first descriptors.
  const auto at_once = [&](u32 count) {
    std::vector<u64> found;
    const std::size_t first = machine.engine.runs.size();
    for (u32 i = 0; i < count; ++i) host.send_command(CVRB_CMD_PROCEDURE_CALL, call_of(loaded, process, 1));
    machine.session.run_for(soc::kMillisecond);
    for (std::size_t i = first; i < machine.engine.runs.size(); ++i)
      found.push_back(machine.engine.runs[i].descriptor - lent->first);
    return found;
  };
  EXPECT_EQ(at_once(3), (std::vector<u64>{2 * kRoom, 5 * kRoom, 8 * kRoom}));
  const soc::EngineRun& last = machine.engine.runs.back();
  EXPECT_EQ(last.first_size, 1000u);
  EXPECT_EQ(last.bars, (std::array<u32, 8>{static_cast<u32>(program.text.address),
                                           static_cast<u32>(input.address), static_cast<u32>(output.address),
                                           0, 0, static_cast<u32>(program.kernel.address)}));
  EXPECT_EQ(run(call_of(loaded, process, 0))->descriptor, lent->first);
}

TEST_F(Loading, CallUsesTheLastOfSeveralBuffersWithTheSameIndex) {
  const u32 loaded = load(place(NeuralProgramFile({.operations = {{.tasks = tasks(1)}}}))),
            process = create_process(loaded);
  ProcedureCall call = call_of(loaded, process);
  call.buffers[2] = call.buffers[0];
  call.buffers[2].address = output.address;
  call.buffer_count = 3;
  EXPECT_EQ(run(call)->bars[1], output.address);
}

TEST_F(Loading, CallsWithInvalidBuffersFail) {
  const u32 loaded = load(place(NeuralProgramFile({.operations = {{.tasks = tasks(1)}}}))),
            process = create_process(loaded);
  host::Buffer lent = host.allocations.begin()->second;
  const struct {
    const char* refusal;
    std::function<void(ProcedureCall&)> change;
  } cases[] = {
      {"Error! The bufIdx in the operation doesn't exist", [](ProcedureCall& c) { c.buffer_count = 1; }},
      {"is not the host's", [&](ProcedureCall& c) { c.buffers[1].address = lent.address; }},
      {"is not the host's", [](ProcedureCall& c) { c.buffers[0].address = 0x4000; }},
      {"is not the host's", [](ProcedureCall& c) { c.buffers[0].address |= u64{1} << 32; }},
      {"nbfOfbuffers 65", [](ProcedureCall& c) { c.buffer_count = 65; }},
      {"call->procedureId < pProg->pProgram->procNbr", [](ProcedureCall& c) { c.procedure = 1; }},
      {"procId < maxProc", [](ProcedureCall& c) { c.process = 128; }},
      {"processList[procId].used == 1", [](ProcedureCall& c) { ++c.process; }},
      {"progId < maxProg", [](ProcedureCall& c) { c.program = 64; }},
      {"progList[progId].used == 1", [](ProcedureCall& c) { ++c.program; }},
  };
  for (const bool verifies : {true, false}) {
    set_property(4262, verifies);
    for (const auto& [refusal, change] : cases) {
      SCOPED_TRACE(refusal);
      ProcedureCall call = call_of(loaded, process);
      change(call);
      host.texts.clear();
      EXPECT_FALSE(run(call));
      EXPECT_TRUE(has_logged(refusal)) << host.texts;
    }
  }
  EXPECT_TRUE(run(call_of(loaded, process)));
}

TEST_F(Loading, CallsFailIfTheOperationIsNotForTheNeuralEngine) {
  const NeuralProgramFile file({.operations = {{.tasks = tasks(1)}, {.tasks = tasks(1), .type = 2}},
                                .procedures = {{.operation = 0}, {.operation = 1}}});
  const u32 loaded = load(place(file)), process = create_process(loaded);
  EXPECT_TRUE(run(call_of(loaded, process, 0)));
  EXPECT_FALSE(run(call_of(loaded, process, 1)));
  EXPECT_TRUE(has_logged("Operation[1] is not for the engine"));
}

TEST_F(Loading, AProcessCanHaveEightCallsAtOnce) {
  const u32 loaded = load(place(NeuralProgramFile({.operations = {{.tasks = tasks(50)}}}))),
            process = create_process(loaded);
  for (u64 i = 1; i <= 9; ++i) call(loaded, process, 2, i);
  machine.session.run_for(10 * soc::kMillisecond);
  for (u64 i = 1; i <= 8; ++i) EXPECT_EQ(statuses_of(i), (Statuses{kCallStarted, kCallDone})) << i;
  EXPECT_EQ(statuses_of(9), Statuses{kCallFailed});
  EXPECT_TRUE(has_logged("No resource for new Procedure call."));
  call(loaded, process, 2, 10);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(statuses_of(10), (Statuses{kCallStarted, kCallDone}));
}

// The engine only reports the end of a chain of tasks. If two operations shared only some of their tasks, the end of
// one of them would not be reported.
TEST_F(Loading, FailsIfTheTasksOfTwoOperationsPartlyOverlap) {
  const NeuralProgramFile five({.operations = {{.tasks = tasks(5)}, {.tasks = tasks(1)}},
                                .procedures = {{.operation = 0}, {.operation = 1}}});
  const struct {
    u16 last, last_of_other;
    bool is_right;
  } cases[] = {{2, 4, false}, {4, 2, false}, {4, 4, true}};
  for (const auto& [last, last_of_other, is_right] : cases) {
    SCOPED_TRACE(last_of_other);
    NeuralProgramFile file = five;
    file.operation(0).last_descriptor = last;
    file.operation(1).first_descriptor = 0;
    file.operation(1).last_descriptor = last_of_other;
    const u32 loaded = load(place(file));
    ASSERT_EQ(loaded != kNoId, is_right);
    if (!is_right) continue;
    const u32 process = create_process(loaded);
    for (const u32 procedure : {0, 1}) EXPECT_TRUE(run(call_of(loaded, process, procedure)));
  }
}

// The tables of task descriptors must stay in the host's memory: the firmware's own memory is too small for copies of
// them.
TEST_F(SmallMemory, SufficesFor64ProgramsWithManyTasksEach) {
  const host::NeuralProgram program = place(NeuralProgramFile({.operations = {{.tasks = tasks(1500)}}}));
  for (u32 i = 0; i < 64; ++i) ASSERT_EQ(load(program), i);
  EXPECT_TRUE(run(call_of(63, create_process(63))));
}

// The host has requested that calls are saved as files. For this, the firmware copies each running call, but the
// remaining memory is too small for copies of the eight calls that this test makes.
TEST_F(SmallMemory, CallsSucceedEvenIfMemoryIsTooSmallToRecordThem) {
  constexpr u64 kRoom = 8 << 10;
  u32 last = kNoId;  // the last program of at least kRoom bytes that could be loaded
  for (u64 size = 1 << 20; size >= 32;) {
    const u32 loaded =
        load(place(NeuralProgramFile({.operations = {{.tasks = tasks(1)}},
                                      .procedures = {{}, {.actions = {host::NeuralFileContent(size)}}}})));
    if (loaded == kNoId)
      size /= 2;
    else if (size >= kRoom)
      last = loaded;
  }
  EXPECT_EQ(create_process(0), kNoId);
  EXPECT_EQ(unload(last), kDone);
  const u32 process = create_process(0);
  ASSERT_NE(process, kNoId);
  set_property(4259, 1);
  for (u64 i = 1; i <= 8; ++i) call(0, process, 2, i);
  machine.session.run_for(soc::kMillisecond);
  for (u64 i = 1; i <= 8; ++i) EXPECT_EQ(statuses_of(i), (Statuses{kCallStarted, kCallDone})) << i;
}

TEST_F(Loading, EachStepHasATracePoint) {
  host.send_command(CVRB_CMD_TRACE_ENABLE, TraceEnable{1 << 2});
  const host::NeuralProgram program = place(NeuralProgramFile({.operations = {{.tasks = tasks(1)}}}));
  const u32 loaded = load(program);
  create_process(loaded);
  const u32 process = create_process(loaded);
  run(call_of(loaded, process));
  terminate(loaded, process);
  terminate(loaded, 0);
  EXPECT_EQ(unload(loaded), kDone);
  machine.session.run_for(20 * soc::kMillisecond);
  std::vector<u32> codes;
  for (const TracePoint& point : host.trace_points)
    if (const u32 code = point.point & 0xFF; code >= 16) codes.push_back(code);
  EXPECT_EQ(codes,
            (std::vector<u32>{22, 23, 18, 19, 18, 19, 26, 30, 31, 27, 30, 31, 20, 21, 20, 21, 24, 25}));
  const auto ended = std::ranges::find(host.trace_points, 0x215, &TracePoint::point);
  EXPECT_EQ(ended->values[1], process);
}

// The firmware repeats a call as often as the host has requested.
TEST_F(Loading, FailureOfAnAutomaticallyRepeatedCallIsTraced) {
  const u32 loaded = load(place(NeuralProgramFile({.operations = {{.tasks = tasks(1)}}}))),
            process = create_process(loaded);
  set_property(0x1101, 1000);  // number of repetitions
  host.send_command(CVRB_CMD_TRACE_ENABLE, TraceEnable{1 << 2});
  call(loaded, process, 2, 1);
  machine.session.run_for(soc::kMillisecond);
  set_property(4288, 0);  // calls now need the graph engine, which this firmware does not have
  machine.session.run_for(20 * soc::kMillisecond);
  std::vector<u32> codes;
  for (const TracePoint& point : host.trace_points)
    if (const u32 code = point.point & 0xFF; code >= 26 && code < 30) codes.push_back(code);
  ASSERT_GE(codes.size(), 4u);
  EXPECT_EQ(std::vector(codes.end() - 4, codes.end()), (std::vector<u32>{28, 27, 26, 27}));
}

// A procedure is either an operation or a list of actions. Lists of actions need a graph engine, which this firmware
// does not have. Operations bypass the graph engine, unless the host disables this (property 4288).
TEST_F(Loading, ProceduresWithUnsupportedActionListsCannotBeCalled) {
  const NeuralProgramFile file({.operations = {{.tasks = tasks(1)}},
                                .procedures = {{.actions = {host::NeuralFileContent(8)}}, {.operation = 0}}});
  const u32 loaded = load(place(file)), process = create_process(loaded);
  EXPECT_FALSE(run(call_of(loaded, process, 0)));
  EXPECT_TRUE(has_logged("bypass mode only works for type0 or type3"));
  EXPECT_TRUE(run(call_of(loaded, process, 1)));
  set_property(4288, 0);
  EXPECT_FALSE(run(call_of(loaded, process, 1)));
  set_property(4288, 1);
  EXPECT_TRUE(run(call_of(loaded, process, 1)));
}

TEST_F(Loading, ProgramAndProcessNumbersAreReused) {
  const host::NeuralProgram program = place(NeuralProgramFile({.operations = {{.tasks = tasks(1)}}}));
  for (u32 i = 0; i < 64; ++i) EXPECT_EQ(load(program), i);
  EXPECT_EQ(load(program), kNoId);
  EXPECT_EQ(unload(17), kDone);
  EXPECT_EQ(load(program), 17u);
  for (u32 i = 0; i < 128; ++i) EXPECT_EQ(create_process(i % 64), i);
  EXPECT_EQ(create_process(0), kNoId);
  EXPECT_TRUE(has_logged("Create Process failed to allocate from pool"));
  EXPECT_EQ(unload(5), kFailed);
  EXPECT_EQ(terminate(4, 5), kFailed);
  EXPECT_EQ(terminate(64, 5), kFailed);
  EXPECT_TRUE(has_logged("progId < maxProg"));
  for (u32 i = 0; i < 128; ++i) EXPECT_EQ(terminate(i % 64, i), kDone);
  for (u32 i = 0; i < 64; ++i) EXPECT_EQ(unload(i), kDone);
  EXPECT_EQ(host.allocations.size(), initial_allocations);
}

TEST_F(Loading, ProgramsAndCallsCanBeWrittenToFiles) {
  set_property(4259, 1);
  set_property(4263, 1);
  const host::NeuralProgram program = place(NeuralProgramFile({.operations = {{.tasks = tasks(2)}}}));
  const u32 loaded = load(program), process = create_process(loaded);
  std::ranges::fill(output.bytes, std::byte{0xEE});
  machine.engine.compute = [this](const soc::EngineRun&) { EXPECT_EQ(output.at<u64>(0), 0u); };
  ProcedureCall call = call_of(loaded, process);
  call.statistics = host::describe_buffer(0, 0, machine.session.memory.allocate(200).address, 200);
  EXPECT_TRUE(run(call));
  EXPECT_TRUE(std::ranges::equal(host.files["./program/operation.bin"], program.operations.bytes));
  EXPECT_EQ(host.files["./program/program.bin"].size(), 448u);
  EXPECT_EQ(host.files["./program/procedure_0/cmdprocedurecall.bin"].size(), 3168u);
  EXPECT_EQ(host.files["./program/procedure_0/iobuf1-11-1.bin"].size(), host::kNeuralBufferSize);
  EXPECT_EQ(host.files["./program/statsbuf0-0-0.bin"].size(), 200u);
}
}  // namespace
