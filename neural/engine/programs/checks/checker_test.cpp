#include "neural/engine/programs/checks/checker.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "host/neural/network.h"
#include "neural/framework/memory/memory_layout.h"
#include "neural/framework/objects/logger.h"

const u64 sys_shared_base = 0x50'0000, sys_shared_size = 0x3FB0'0000;

namespace {
using host::NeuralProgramFile;

std::string told;

struct Checker : testing::Test {
  Checker() { told.clear(); }
  CLogger logger{[](const char* format, std::va_list arguments) {
                   char text[256];
                   told += std::string(
                       text, static_cast<std::size_t>(std::vsnprintf(text, sizeof text, format, arguments)));
                   return 1;
                 },
                 std::vsnprintf};
};

host::NeuralNetwork network() {
  return {.operations = {{.tasks = std::vector<host::NeuralTask>(3)},
                         {.tasks = std::vector<host::NeuralTask>(2), .bars = {{3, 2}, {0, 1}}}},
          .procedures = {{.operation = 0}, {.operation = 1}},
          .more_buffers = {12},
          .kernel = host::NeuralFileContent(64),
          .kernel_properties = {host::NeuralFileContent(8), host::NeuralFileContent(16)}};
}

struct Program {
  NeuralProgramFile file;
  ProgramLoadCommand record{};

  explicit Program(const host::NeuralNetwork& network) : file(network) {
    u32 index = 20;
    u64 address = sys_shared_base;
    for (const auto& [section, bytes] : {std::pair{&record.generic, &file.generic},
                                         {&record.kernel, &file.kernel},
                                         {&record.text, &file.text},
                                         {&record.operations, &file.operations},
                                         {&record.procedures, &file.procedures},
                                         {&record.kernel_properties, &file.kernel_properties},
                                         {&record.descriptors, &file.descriptors}}) {
      *section = host::describe_buffer(index++, 0, address, bytes->size());
      address += 0x1'0000;
    }
    record.text.index = host::kNeuralTextBufferIndex;
    record.kernel.index = host::kNeuralKernelBufferIndex;
  }
  ProgramSections sections() const {
    const auto view = [](const host::NeuralFileContent& bytes) {
      return MemoryView(bytes.data(), bytes.size());
    };
    return {.record = record,
            .generic = view(file.generic),
            .operations = view(file.operations),
            .procedures = view(file.procedures),
            .kernel_properties = view(file.kernel_properties),
            .descriptors = view(file.descriptors),
            .text = view(file.text)};
  }
};

template <typename Subject>
struct Case {
  const char* refusal;  // part of the logged error; null: accepted
  std::function<void(Subject&)> change;
};

void resize_buffers(Program& program, u32 count, u64 room) {
  program.file.head().count = count;
  program.file.generic.resize(BufferTable::size_for(static_cast<u32>(room)));
  for (u32 i = 3; i < room; ++i) program.file.buffer(i) = host::describe_buffer(100 + i, 5, 0, 1);
}

TEST_F(Checker, RefusesInvalidPrograms) {
  const Case<Program> cases[] = {
      {nullptr, [](Program&) {}},
      {"[No] Generic Section", [](Program& p) { p.record.generic.valid = 2; }},
      {"[No] TD Section", [](Program& p) { p.record.text.address = 0; }},
      {"[No] TD Prop Section", [](Program& p) { p.record.descriptors.valid = 0; }},
      {"[No] Operation Section", [](Program& p) { p.record.operations.valid = 0; }},
      {"[No] Procedure Section", [](Program& p) { p.record.procedures.valid = 0; }},
      {nullptr, [](Program& p) { p.record.kernel_properties = {}; }},
      {"[X] kernelPropSection is valid but no buffer!",
       [](Program& p) { p.record.kernel_properties.address = 0; }},
      {"[X] kernelSection is valid but no buffer!", [](Program& p) { p.record.kernel.address = 0; }},

      {"maxQtxUsed 2 :: Y59 maxQtxUsed should be 1!", [](Program& p) { p.file.head().engines = 2; }},
      {nullptr, [](Program& p) { p.file.head().cores[0] = 2; }},
      {"Generic QTX[0] nbrOfNe 3 exceeds Y59 max NE 2!", [](Program& p) { p.file.head().cores[0] = 3; }},
      {nullptr, [](Program& p) { p.file.head().cores[1] = 3; }},
      {nullptr, [](Program& p) { resize_buffers(p, 512, 512); }},
      {"totalBufferNbr 513 :: range", [](Program& p) { resize_buffers(p, 513, 513); }},
      {"totalBufferNbr 0 :: range", [](Program& p) { p.file.head().count = 0; }},
      {"Generic section (664) is smaller than actual (712)!", [](Program& p) { p.file.head().count = 4; }},
      {"Generic section buffer[1] is not valid!", [](Program& p) { p.file.buffer(1).valid = 0xFE; }},
      {"Generic section buffer[2] is wrong type 6!", [](Program& p) { p.file.buffer(2).type = 6; }},

      {"Operation section (548) is smaller than actual (820)!",
       [](Program& p) { NeuralProgramFile::at<u32>(p.file.operations, 0) = 3; }},
      {"Operation number 33 exceeds MAX Operation number (32)!",
       [](Program& p) {
         NeuralProgramFile::at<u32>(p.file.operations, 0) = 33;
         p.file.operations.resize(OperationTable::size_for(33));
       }},
      {"Operation[1] wrong opType 4!", [](Program& p) { p.file.operation(1).type = 4; }},
      {nullptr,  // type 2 is valid, and the other fields are only checked for type 0
       [](Program& p) {
         const u16 anything = 0x7777;
         p.file.operation(1) = {.type = 2,
                                .first_descriptor = anything,
                                .first_size = anything,
                                .last_descriptor = 0,
                                .cores = anything,
                                .bar_count = anything,
                                .bars = {}};
       }},
      {"Operation[0] nbrOfNe 3 exceeds Y59 max NE 2!", [](Program& p) { p.file.operation(0).cores = 3; }},
      {"Operation[0] nbrOfLocalbarSetup 33 exceeds EAnsProgramBarMaxIndex 32!",
       [](Program& p) { p.file.operation(0).bar_count = 33; }},
      {"Operation BAR setup number 9 is exceed MAX_BAR_SLOTS 8!",
       [](Program& p) { p.file.operation(0).bar_count = 9; }},
      {nullptr, [](Program& p) { p.file.operation(0).bar_count = 0; }},
      {"Operation[1] bar[1] index 8 exceeds Y59 bar slots 8!",
       [](Program& p) { p.file.operation(1).bars[1].index = 8; }},
      {"Number of TDs (65536) in one operation exceeds TQ's limit (65535)",
       [](Program& p) { p.file.operation(0).last_descriptor = 0xFFFF; }},
      {"Number of TDs (-2) in one operation", [](Program& p) { p.file.operation(1).last_descriptor = 0; }},

      {"Procedure number 33 exceeds MAX Procedure number (32)!",
       [](Program& p) { NeuralProgramFile::at<u32>(p.file.procedures, 0) = 33; }},
      {"Procedure section (39) is smaller than actual (40)!",
       [](Program& p) { p.file.procedures.resize(39); }},
      {"Procedure[1] offset 0x117 is overlapped with the previous offset 0x28 len 240!",
       [](Program& p) { --p.file.procedure(1).offset; }},
      {"Procedure[1] exceeds limit (offset, len) (0x118, 241) section size 520!",
       [](Program& p) { ++p.file.procedure(1).size; }},
      {"exceeds limit", [](Program& p) { p.file.procedure(1).size = ~u64{0} - 20; }},
      {"KernelProp[1] offset", [](Program& p) { --p.file.kernel_property(1).offset; }},
      {"KernelProp[1] exceeds limit", [](Program& p) { ++p.file.kernel_property(1).size; }},
      {"KernelProp section",
       [](Program& p) { NeuralProgramFile::at<u32>(p.file.kernel_properties, 0) = ~0u; }},

      {"TdProp section (244) is smaller than actual (292)!",
       [](Program& p) { ++NeuralProgramFile::at<u32>(p.file.descriptors, 0); }},
      {"TD[1] offset 0x1b is overlapped with the previous offset 0x0 len 28!",
       [](Program& p) { p.file.property(1).offset = 27; }},
      {"TD[4] exceeds limit (offset, len) (0x80, 29) section size 156!",
       [](Program& p) { ++p.file.property(4).size; }},
      {"TD[0] exceeds limit", [](Program& p) { p.file.property(0).size = ~0u; }},
      {"TD index wrong : OP[1] start:end (3:5) TD total 5",
       [](Program& p) { p.file.operation(1).last_descriptor = 5; }},
      {"TD[4] (headerTID:TdPropTID:index)=(4:1:1)", [](Program& p) { p.file.header(4).identity.task = 4; }},
      {"TD[4] (headerTID:TdPropTID:index)=(4:4:1)",
       [](Program& p) { p.file.header(4).identity.task = p.file.property(4).task = 4; }},
      {"TD[2] len(24) != prev Hdr1.f.NextSize(6)", [](Program& p) { p.file.property(2).size = 24; }},
      {"TD[2] offset(0x40) != prev Hdr5.f.NextPointer(0x44)",
       [](Program& p) { p.file.header(1).next = 0x44; }},

      {"program->textSection.size", [](Program& p) { p.record.text.size = 0; }},
      {"program->kernelSection.size", [](Program& p) { p.record.kernel.size = 0; }},
      {"BAR[1] bufferIndex 13 is NOT matched with any buffer!",
       [](Program& p) { p.file.operation(0).bars[1].buffer = 13; }},
      {"BAR[0] bufferIndex 1 is matched with buffers more than one!",
       [](Program& p) { p.record.kernel.index = 1; }},
      {"BAR[1] bufferIndex 10 is matched with buffers more than one!",
       [](Program& p) { p.file.buffer(2).index = 10; }},
  };
  for (const auto& [refusal, change] : cases) {
    SCOPED_TRACE(refusal ? refusal : std::to_string(&refusal - &cases[0].refusal).c_str());
    Program program(network());
    change(program);
    told.clear();
    EXPECT_EQ(verifyProgram(program.sections()), !refusal) << told;
    EXPECT_NE(told.find(refusal ? refusal : ""), std::string::npos) << told;
  }
}

TEST_F(Checker, AcceptsButLogsDescriptorsSmallerThanTheirHeader) {
  host::NeuralNetwork with_long = network();
  with_long.operations[1].tasks[1].has_long_header = true;
  Program program(with_long);
  program.file.header(3).chain.next_size = 6;
  program.file.property(4).size = 28;
  EXPECT_TRUE(verifyProgram(program.sections()));
  EXPECT_NE(told.find("TD[4] len 28 is smaller than qtx_TD_HEADER_t (TDE 1)!"), std::string::npos) << told;
}

TEST_F(Checker, LogsTheValidBuffersIfABufferIndexIsInvalid) {
  Program program(network());
  program.file.operation(1).bars[0].buffer = 77;
  EXPECT_FALSE(verifyBAR(program.sections()));
  for (const char* line : {"BAR[0] barIndex 3 : bufferIndex 77", "BAR[1] barIndex 0 : bufferIndex 1",
                           "Generic : [2] bufferIndex 12", "TD : bufferIndex 1", "Kernel : bufferIndex 2",
                           "Operation[1] BAR setup is wrong!"})
    EXPECT_NE(told.find(line), std::string::npos) << line;
}

TEST_F(Checker, RefusesSectionsOutsideTheHostsMemory) {
  const u64 end = sys_shared_base + sys_shared_size;
  const Case<ProgramLoadCommand> cases[] = {
      {nullptr, [](ProgramLoadCommand&) {}},
      {nullptr, [=](ProgramLoadCommand& r) { r.text.address = end - r.text.size; }},
      {"textSection.buffer=0x3ff", [=](ProgramLoadCommand& r) { r.text.address = end - r.text.size + 1; }},
      // `valid` is 0, which marks the section as unused, but its address is checked anyway.
      {"out of boundary", [=](ProgramLoadCommand& r) { r.kernel = {.address = end, .size = 1}; }},
      {"out of boundary", [](ProgramLoadCommand& r) { r.generic.address = ~u64{0} - 8; }},
      {"out of boundary", [](ProgramLoadCommand& r) { r.operations.size = ~u64{0} - 8; }},
      {"out of boundary", [](ProgramLoadCommand& r) { r.descriptors.address = sys_shared_base - 1; }},
      {nullptr, [](ProgramLoadCommand& r) { r.kernel_properties = {}; }},
  };
  for (const auto& [refusal, change] : cases) {
    ProgramLoadCommand record = Program(network()).record;
    change(record);
    told.clear();
    EXPECT_EQ(verifyProgramSection(record), !refusal) << told;
    EXPECT_NE(told.find(refusal ? refusal : ""), std::string::npos) << told;
  }
}

TEST_F(Checker, RefusesCallsWithoutTheRequiredBuffers) {
  const Case<ProcedureCall> cases[] = {
      {nullptr, [](ProcedureCall&) {}},
      {nullptr, [](ProcedureCall& c) { ++c.buffers[0].size; }},
      {nullptr, [](ProcedureCall& c) { c.buffers[1].index = c.buffers[0].index; }},
      {"nbfOfbuffers 0 (range", [](ProcedureCall& c) { c.buffer_count = 0; }},
      {"nbfOfbuffers 65 (range", [](ProcedureCall& c) { c.buffer_count = 65; }},
      {"buffer[1] is not valid!", [](ProcedureCall& c) { c.buffers[1].valid = 0; }},
      {"buffer[1] is not valid!", [](ProcedureCall& c) { c.buffers[1].size = 0; }},
      {"buffer[0]:index[2] SHOULD not match with Kernel!", [](ProcedureCall& c) { c.buffers[0].index = 2; }},
      {"buffer[0]:index[1] SHOULD not match with TD!", [](ProcedureCall& c) { c.buffers[0].index = 1; }},
      {"buffer[1]:index[13] is not matched with any of buffers!",
       [](ProcedureCall& c) { c.buffers[1].index = 13; }},
      {"buffer[0]:index[14]=>Generic:buffer[3]. But not valid!",
       [](ProcedureCall& c) { c.buffers[0].index = 14; }},
      {"buffer[0]:index[10](255)=>Generic:buffer[0](256). But wrong size!",
       [](ProcedureCall& c) { --c.buffers[0].size; }},
      {"buffer[0]:index[12] is matched more than one!", [](ProcedureCall& c) { c.buffers[0].index = 12; }},
  };
  host::NeuralNetwork with_more = network();
  with_more.more_buffers = {12, 14, 12, 1};
  Program program(with_more);
  program.file.buffer(3).size = 0;
  for (const auto& [refusal, change] : cases) {
    ProcedureCall call{};
    call.buffer_count = 2;
    call.buffers[0] = host::describe_buffer(host::kNeuralInputBufferIndex, 0, sys_shared_base, 256);
    call.buffers[1] =
        host::describe_buffer(host::kNeuralOutputBufferIndex, kOutputBufferType, sys_shared_base, 256);
    change(call);
    told.clear();
    EXPECT_EQ(verifyProcedure(program.sections(), call), !refusal) << told;
    EXPECT_NE(told.find(refusal ? refusal : ""), std::string::npos) << told;
  }
}
}  // namespace
