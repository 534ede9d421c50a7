#include <gtest/gtest.h>
#include <sys/mman.h>

#include <map>

#include "host/neural/network.h"
#include "neural/engine/programs/building/builder.h"
#include "neural/engine/programs/building/linker.h"
#include "neural/engine/programs/building/relocation.h"
#include "neural/framework/reports/trace_buffer.h"
#include "soc/neural/engine.h"

[[noreturn]] void zqm_assertion_failed(const char*, std::size_t, const char* condition) {
  throw std::logic_error(condition);
}
void CTraceBuffer::addItem(u32, const char*, ...) {}

namespace {
TEST(ScratchMemory, RespectsAlignmentAndBoundaryOfEachAllocation) {
  const struct {
    u64 size;
    u32 alignment, boundary;
    u64 address, remaining;
  } cases[] = {{0x100, 6, 12, 0x1040, 0xED0}, {0xFD0, 6, 12, 0, 0x1000},  {0xFC0, 6, 12, 0x1040, 0x10},
               {0x10, 0, 31, 0x1010, 0xFF0},  {0x1000, 0, 31, 0x1010, 0}, {0x1001, 0, 31, 0, 0x1000},
               {0x10, 12, 31, 0x2000, 0},     {0x11, 12, 31, 0, 0x1000},  {0x10, 13, 31, 0x2000, 0},
               {0x10, 14, 31, 0, 0x1000}};
  for (const auto& [size, alignment, boundary, address, remaining] : cases) {
    SCOPED_TRACE(size);
    ScratchAllocator scratch{0x1010, 0x1000};
    EXPECT_EQ(scratch.allocate(size, alignment, boundary), address);
    EXPECT_EQ(scratch.remaining, remaining);
    EXPECT_EQ(scratch.cursor, address ? address + size : 0x1010);
  }
}

// Addresses of task descriptors have 32 bits, so the memory must be below 4 GB.
struct LowMemory {
  static constexpr u64 kSize = 1 << 20;
  LowMemory()
      : start(mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_32BIT, -1, 0)) {
    EXPECT_NE(start, MAP_FAILED);
  }
  ~LowMemory() { munmap(start, kSize); }
  operator ScratchAllocator() const { return {reinterpret_cast<u64>(start), kSize}; }
  void* const start;
};

std::span<u8> bytes_of(const ProgramBuffer& section) {
  return {reinterpret_cast<u8*>(section.address), section.size};
}
MemoryView view(const ProgramBuffer& section) { return {bytes_of(section).data(), section.size}; }
ProgramSections sections_of(const ProgramLoadCommand& record) {
  return {.record = record,
          .generic = view(record.generic),
          .operations = view(record.operations),
          .procedures = view(record.procedures),
          .descriptors = view(record.descriptors),
          .text = view(record.text)};
}
// Returns the start of the transfer that the given control register enables, or ~0 if the transfer is not enabled.
u32 start_in(const ProgramLoadCommand& record, u32 descriptor, u32 control) {
  const TaskDescriptorProperty property = sections_of(record).descriptors[descriptor];
  const u32* const start =
      transfer_address_register(bytes_of(record.text).subspan(property.offset, property.size), control);
  return start ? *start : ~0u;
}
DescriptorHeader header(const ProgramLoadCommand& record, u32 descriptor) {
  const ProgramSections sections = sections_of(record);
  return sections.text.read<DescriptorHeader>(sections.descriptors[descriptor].offset);
}

void append(host::NeuralFileContent& text, std::initializer_list<u32> words) {
  const auto bytes = std::as_bytes(std::span(words.begin(), words.size()));
  text.insert(text.end(), bytes.begin(), bytes.end());
}
// Returns a descriptor that reads a tile, reads a kernel from two addresses, and writes a tile.
host::NeuralFileContent task() {
  host::NeuralFileContent text(sizeof(DescriptorHeader));
  for (const auto& [control, start] : {std::pair{kTileSourceRegister, 0x111u},
                                       {kTileDestinationRegister, 0x222u},
                                       {kernel_source_register(0), 0x1000u},
                                       {kernel_source_register(3), 0x1080u}}) {
    RegisterGroup group;
    group.first = control;
    group.others = 1;
    append(text, {group.word, 1, start});
  }
  return text;
}

// Time jumps from one event to the next.
struct Chip : soc::ChipInterface {
  soc::Time now() const override { return time; }
  u64 ticks() const override { return time; }
  void schedule_after(soc::Time delay, std::function<void()> event) override {
    events.emplace(time + delay, event);
  }
  void read_memory(u64 address, std::span<std::byte> to) const override {
    std::memcpy(to.data(), reinterpret_cast<const void*>(address), to.size());
  }
  void write_memory(u64, std::span<const std::byte>) override {}
  void set_interrupt_line(u32, bool) override {}
  void run() {
    while (!events.empty()) {
      const auto next = events.extract(events.begin());
      time = next.key();
      next.mapped()();
    }
  }
  soc::Time time = 0;
  std::multimap<soc::Time, std::function<void()>> events;
};

// Runs the program's first task list in slot 0 of queue 0, set up as a driver would do it.
void expect_engine_finds(const ProgramLoadCommand& record, const std::vector<soc::EngineAccess>& expected) {
  Chip chip;
  soc::NeuralEngine engine(chip);
  const ProgramSections program = sections_of(record);
  const u64 bars[] = {program.generic[0].address, program.generic[1].address, program.generic[2].address,
                      record.kernel.address, record.text.address};
  for (u32 i = 0; i < std::size(bars); ++i) engine.write(0x1'E020 + 4 * i, 4, bars[i]);
  engine.write(0x1'E040, 4, 0x101);
  engine.write(0x1'E074, 4, record.text.address);
  engine.write(0x1'D000, 4, record.text.address);
  engine.write(0x1'D004, 4, program.descriptors.count() | (program.descriptors[0].size / 4 - 1) << 16);
  engine.write(0x1'D008, 4, 1);
  chip.run();
  ASSERT_EQ(engine.runs.size(), 1u);
  const auto& found = engine.runs[0].accesses;
  ASSERT_EQ(found.size(), expected.size());
  for (u32 i = 0; i < found.size(); ++i) {
    EXPECT_EQ(found[i].kind, expected[i].kind) << i;
    EXPECT_EQ(found[i].address, expected[i].address) << i;
  }
}

TEST(Builder, ChainsTasksAndLinksThemToTheirData) {
  constexpr u32 kTasks = 3;
  const LowMemory memory;
  const host::NeuralFileContent text = task(), data(100, std::byte{0x55});
  const auto list = [](const host::NeuralFileContent& bytes) {
    return _sBufListScratch{reinterpret_cast<u64>(bytes.data()), bytes.size()};
  };
  const _sBufListScratch descriptors[] = {list(text), list(text), list(text)}, none{},
                         some[] = {list(data), none, list(data)}, nothing[kTasks]{};
  const ProgramParts parts{kTasks, descriptors, some, some, some, nothing};
  ProgramLoadCommand record;
  ProcedureCall call;
  ASSERT_TRUE(BuildAProgramFromScratch(record, call, memory, parts));

  const ProgramSections program = sections_of(record);
  EXPECT_EQ(record.text.address % 0x4000, 0u);
  for (u32 i = 0; i < kTasks; ++i) {
    SCOPED_TRACE(i);
    const DescriptorHeader head = header(record, i);
    const bool is_last = i + 1 == kTasks, has_data = i != 1;
    EXPECT_EQ(head.identity.task, i);
    EXPECT_EQ(head.identity.follows, i > 0);
    EXPECT_EQ(head.events.word, is_last ? 0x20u : 0u);
    EXPECT_EQ(head.next, is_last ? 0 : program.descriptors[i + 1].offset);
    EXPECT_EQ(head.chain.next_size, is_last ? 0 : text.size() / 4 - 1);
    EXPECT_EQ(head.engine.word, 0x10000u | (is_last ? 0 : 0xC000u) | (has_data ? 0x98Bu : 0x103u));
    const u32 place = i == 2 ? 128 : 0;  // position in units of 64 bytes
    EXPECT_EQ(start_in(record, i, kTileSourceRegister), place);
    EXPECT_EQ(start_in(record, i, kTileDestinationRegister), place);
    EXPECT_EQ(start_in(record, i, kernel_source_register(0)), has_data ? place : 0x1000u);
    EXPECT_EQ(start_in(record, i, kernel_source_register(3)), has_data ? place + 0x80 : 0x1080u);
  }
  const ProgramBuffer inputs = program.generic[0], outputs = program.generic[1];
  EXPECT_EQ(inputs.size, 256u);
  EXPECT_EQ(program.generic[2].size, 1024u);
  EXPECT_EQ(bytes_of(inputs)[128 + 99], 0x55);
  EXPECT_EQ(bytes_of(record.kernel)[128 + 99], 0x55);
  EXPECT_EQ(bytes_of(outputs)[128 + 99], 0);
  EXPECT_EQ(program.operations[0].last_descriptor, 2u);
  EXPECT_EQ(program.operations[0].bars[4].buffer, record.text.index);
  EXPECT_EQ(program.procedures[0].size, 256u);
  EXPECT_EQ(call.buffer_count, 4u);
  EXPECT_EQ(call.buffers[3].address, record.kernel.address);

  expect_engine_finds(record,
                      {{soc::EngineAccess::kFetched, record.text.address, 0},
                       {soc::EngineAccess::kRead, record.kernel.address, 0},
                       {soc::EngineAccess::kRead, record.kernel.address + 0x80, 0},
                       {soc::EngineAccess::kRead, inputs.address, 0},
                       {soc::EngineAccess::kWritten, outputs.address, 0},
                       {soc::EngineAccess::kFetched, record.text.address + program.descriptors[1].offset, 0},
                       {soc::EngineAccess::kFetched, record.text.address + program.descriptors[2].offset, 0},
                       {soc::EngineAccess::kRead, record.kernel.address + 128, 0},
                       {soc::EngineAccess::kRead, record.kernel.address + 128 + 0x80, 0},
                       {soc::EngineAccess::kRead, inputs.address + 128, 0},
                       {soc::EngineAccess::kWritten, outputs.address + 128, 0}});

  // With less memory the builder fails, and writes nothing behind the end.
  const u64 used = record.procedures.address + record.procedures.size - reinterpret_cast<u64>(memory.start);
  for (u64 size = 1; size < LowMemory::kSize; size += 997) {
    std::fill_n(static_cast<u8*>(memory.start), LowMemory::kSize, u8{0xEE});
    ScratchAllocator less = memory;
    less.remaining = size;
    EXPECT_EQ(BuildAProgramFromScratch(record, call, less, parts), size >= used) << size;
    EXPECT_EQ(static_cast<u8*>(memory.start)[size], 0xEE) << size;
  }
}

// Returns a network with two operations: one with the given number of tasks that read a kernel, and one with a task
// that does nothing.
host::NeuralNetwork network(u32 tasks) {
  const host::NeuralTask reads{.transfers = {{.control = 1, .offset = 16}}};
  return {.operations = {{.tasks = std::vector(tasks, reads)},
                         {.tasks = std::vector<host::NeuralTask>(1), .bars = {{0, 1}, {1, 2}, {2, 11}}}},
          .procedures = {{.operation = 1}, {.operation = 0}},
          .kernel = host::NeuralFileContent(300, std::byte{static_cast<u8>(tasks)})};
}

struct Part {
  explicit Part(u32 tasks) : file(network(tasks)) {
    const auto place = [](ProgramBuffer& section, u32 index, const host::NeuralFileContent& bytes) {
      section = host::describe_buffer(index, 0, reinterpret_cast<u64>(bytes.data()), bytes.size());
    };
    place(record.generic, 0, file.generic);
    place(record.kernel, host::kNeuralKernelBufferIndex, file.kernel);
    place(record.text, host::kNeuralTextBufferIndex, file.text);
    place(record.operations, 0, file.operations);
    place(record.procedures, 0, file.procedures);
    place(record.descriptors, 0, file.descriptors);
  }
  host::NeuralProgramFile file;
  ProgramLoadCommand record{};
};

TEST(Linker, CombinesProgramsIntoOne) {
  const LowMemory memory;
  Part first(2);
  const Part second(3);
  reinterpret_cast<GenericSection*>(first.file.generic.data())->engines = 2;
  const ProgramSections sections[] = {sections_of(first.record), sections_of(second.record)};
  const ProgramPart parts[] = {{sections[0], view(first.record.kernel)},
                               {sections[1], view(second.record.kernel)}};
  ScratchAllocator exactly = memory;
  exactly.remaining = linked_program_size(parts);
  const ProgramLoadCommand& record = link(parts, exactly);
  const ProgramSections program = sections_of(record);

  // The first program has three descriptors, with the tasks 0, 1 and 0. The linker therefore adds 3 to the task numbers
  // of the second program: 0, 1, 2 and 0 become 3, 4, 5 and 3.
  const u32 tasks[] = {0, 1, 0, 3, 4, 5, 3};
  ASSERT_EQ(program.descriptors.count(), std::size(tasks));
  for (u32 i = 0; i < std::size(tasks); ++i) {
    SCOPED_TRACE(i);
    EXPECT_EQ(program.descriptors[i].task, tasks[i]);
    if (i == 2 || i == 6) continue;
    EXPECT_EQ(header(record, i).next, program.descriptors[i + 1].offset);
    EXPECT_EQ(start_in(record, i, kernel_source_register(0)), i < 3 ? 16u : 16u + 512u);
  }
  const u32 operations[] = {0, 2, 3, 6};
  for (u32 i = 0; i < 4; ++i) EXPECT_EQ(program.operations[i].first_descriptor, operations[i]) << i;
  EXPECT_EQ(program.operations[3].last_descriptor, 6u);

  EXPECT_EQ(program.generic.count(), 4u);
  EXPECT_EQ(program.generic.read<u32>(offsetof(GenericSection, engines)), 2u) << "the larger number";
  for (u32 i = 0; i < 4; ++i) EXPECT_EQ(program.generic[i].index, 7 + i);
  const u32 buffers[] = {record.text.index, record.kernel.index, 10};
  for (u32 i = 0; i < 3; ++i) EXPECT_EQ(program.operations[3].bars[i].buffer, buffers[i]) << i;
  EXPECT_EQ(bytes_of(record.kernel)[299], 2);
  EXPECT_EQ(bytes_of(record.kernel)[512 + 299], 3);

  const u32 started[] = {1, 0, 3, 2};
  ASSERT_EQ(program.procedures.count(), 4u);
  for (u32 i = 0; i < 4; ++i) {
    const MemoryView content =
        program.procedures.subview(program.procedures[i].offset, program.procedures[i].size);
    const auto mask = content.read<EventMask>(content.read<ProcedureContent>().event_mask);
    EXPECT_EQ(mask.actions[0].operation, started[i]) << i;
  }
}
}  // namespace
