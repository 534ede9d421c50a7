// needs: neural/framework/tasks kernel/scheduler kernel/threads
#include "neural/engine/programs/program.h"

#include <gtest/gtest.h>

#include "host/neural/network.h"
#include "neural/framework/platform/devices.h"

// The test's own memory serves as the host's memory.
HostMemory::HostMemory(u64 address, u64 size, u32)
    : MemoryView(reinterpret_cast<const void*>(address), size) {}
HostMemory::~HostMemory() = default;
void HostMemory::write(u64 offset, const void* from, u64 size) const {
  std::memcpy(const_cast<u8*>(start_) + offset, from, available_bytes(offset, size));
}
bool is_host_memory(u64, u64) { return true; }
extern "C" void* _zqmMalloc(std::size_t size) { return std::malloc(size); }
extern "C" void _zqmFree(void* block) { std::free(block); }

const RegisterWindow neural_timer_registers{};

namespace {
TEST(Program, CopiesProceduresFromTheHostsMemory) {
  const auto numbered = [](u32 type, u32 count) {
    return host::NeuralOperation{.tasks = std::vector<host::NeuralTask>(count), .type = type};
  };
  host::NeuralProgramFile file({.operations = {numbered(2, 2), numbered(3, 3)},
                                .procedures = {{.actions = {host::NeuralFileContent(8, std::byte{1}),
                                                            host::NeuralFileContent(16, std::byte{2})}}}});
  for (u32 i = 0; i < 5; ++i) {
    file.property(i).task = i;
    file.header(i).chain.word = 100 + i;
  }
  ProgramLoadCommand record{};
  const auto place = [](ProgramBuffer& section, host::NeuralFileContent& bytes) {
    section = host::describe_buffer(0, 0, reinterpret_cast<u64>(bytes.data()), bytes.size());
  };
  place(record.generic, file.generic);
  place(record.text, file.text);
  place(record.operations, file.operations);
  place(record.procedures, file.procedures);
  place(record.descriptors, file.descriptors);
  CQtxProgram program("prog", nullptr);
  ASSERT_TRUE(program.SetProgram(record, true));
  std::ranges::fill(file.procedures, std::byte{0xEE});  // the program must use its own copy

  EXPECT_EQ(program.getProcedureCallType(0), 2u);
  EXPECT_EQ(program.getProcedureCallType(1), CQtxProgram::kUnknownValue);
  EXPECT_EQ(program.getNbrOfAction(0), 2u);
  EXPECT_EQ(program.getActionProperty(0, 0).read<u8>(7), 1);
  EXPECT_EQ(program.getActionProperty(0, 1).read<u8>(15), 2);
  EXPECT_EQ(program.getActionProperty(0, 1).size(), 16u);
  EXPECT_FALSE(program.getActionProperty(0, 2));
  EXPECT_EQ(program.getNbrOfTd(0), 2u);
  EXPECT_EQ(program.getOpType(1), 3u);
  EXPECT_EQ(program.getOpType(2), CQtxProgram::kUnknownValue);
  EXPECT_EQ(program.getOpTaskType(1, 2), 104u);
  EXPECT_EQ(program.getOpTaskType(1, 3), CQtxProgram::kUnknownValue);
  EXPECT_EQ(program.getTDSize(4), 28u);
  EXPECT_EQ(program.getTDSize(5), CQtxProgram::kUnknownValue);
  file.text.clear();
  program.UnSetProgram();
  EXPECT_EQ(program.getTotalDbgEvent(), CQtxProgram::kUnknownValue);
  EXPECT_EQ(program.getNbrOfAction(0), 0u);
}
}  // namespace
