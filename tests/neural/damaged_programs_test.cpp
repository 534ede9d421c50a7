// needs: images/neuralfw
// A damaged program is either refused, or it runs and the engine gets only addresses that it may use. Calls of other
// programs must still end in time.
#include <algorithm>
#include <random>

#include "chip/neural.h"
#include "tests/neural/programs.h"

namespace {
host::NeuralProgramFile file() {
  const host::NeuralTask task;
  return host::NeuralProgramFile(
      {.operations = {{.tasks = {task}}, {.tasks = {task, task}, .bars = {{0, 1}, {1, 10}, {3, 2}}}},
       .procedures = {{.operation = 1}, {.actions = {host::NeuralFileContent(8)}}},
       .kernel = host::NeuralFileContent(16),
       .kernel_properties = {host::NeuralFileContent(8)}});
}

struct DamagedPrograms : NeuralPrograms {
  DamagedPrograms() {
    machine.engine.compute = [this](const soc::EngineRun& run) {
      if (run.bars[0] == good.text.address) return;
      const u64 allowed[] = {0, program.text.address, program.record.kernel.address, input.address,
                             output.address};
      for (const u32 bar : run.bars) EXPECT_NE(std::ranges::find(allowed, bar), std::end(allowed)) << bar;
      ++ran;
    };
    for (const host::Buffer& section : sections()) {
      const host::Buffer pages = machine.session.memory.at(section.address, host::SharedMemory::kPageSize);
      right.emplace_back(pages, std::vector(pages.bytes.begin(), pages.bytes.end()));
    }
  }
  void TearDown() override {
    terminate(good_program, bystander);
    EXPECT_EQ(host.allocations.size(), initial_allocations);
  }

  std::vector<host::Buffer> sections() const {
    return {program.generic,    program.kernel,     program.text,
            program.operations, program.procedures, program.kernel_properties,
            program.descriptors};
  }
  std::vector<std::span<std::byte>> parts() {
    std::vector parts{std::as_writable_bytes(std::span(&program.record, 1))};
    for (const host::Buffer& section : sections()) parts.push_back(section.bytes);
    return parts;
  }

  void run_program(u32 loaded) {
    if (loaded == kNoId) {
      ++refused;
      return;
    }
    const u32 process = create_process(loaded);
    call(loaded, process, 2, 1);
    host.events.clear();
    call(good_program, bystander, 2, 2);
    const auto is_done = [this] { return statuses_of(2) == (Statuses{kCallStarted, kCallDone}); };
    EXPECT_TRUE(machine.session.run_until(is_done, 10 * soc::kMillisecond));
    terminate(loaded, process);
    EXPECT_EQ(unload(loaded), kDone);
  }
  // Checks that the firmware has written to no section of the program except the text section. This one contains the
  // task descriptors, in which the firmware may change some fields.
  void expect_nothing_else_written() {
    for (const auto& [pages, content] : right) {
      const u64 own = pages.address == program.text.address ? program.text.bytes.size() : 0;
      EXPECT_EQ(std::memcmp(&pages.bytes[own], &content[own], content.size() - own), 0) << pages.address;
    }
  }
  void restore() {
    for (const auto& [pages, content] : right)
      std::memcpy(pages.bytes.data(), content.data(), content.size());
  }

  const host::NeuralProgram good{machine.session.memory, 1};
  const u32 good_program = load(good), bystander = create_process(good_program);
  std::mt19937 random{1};
  host::NeuralProgram program{machine.session.memory, file()};
  std::vector<std::pair<host::Buffer, std::vector<std::byte>>> right;
  u32 refused = 0, ran = 0;
};

TEST_F(DamagedPrograms, AreRefusedOrRunWithinTheirMemory) {
  for (const std::span<std::byte> part : parts())
    for (std::byte& byte : part) {
      const std::byte before = byte;
      byte ^= std::byte(1 + random() % 255);
      run_program(load(program));
      byte = before;
      expect_nothing_else_written();
      restore();
    }
  EXPECT_GT(refused, 200u);
  EXPECT_GT(ran, 500u);
}

TEST_F(DamagedPrograms, OtherProgramsWorkEvenIfAProgramChangesWhileLoading) {
  constexpr u32 kTries = 1000;
  // The time from the load command until the engine has read the last task descriptor.
  constexpr soc::Time kDuration = 35 * soc::kMicrosecond;
  // The link between the called procedure's two tasks.
  const auto link = std::as_writable_bytes(
      std::span(&program.text.at<DescriptorHeader>(file().property(1).offset).next, 1));
  const auto all = parts();
  for (u32 i = 0; i < kTries; ++i) {
    const std::span<std::byte> part = all[1 + random() % (all.size() - 1)];
    std::byte& byte = part[random() % part.size()];
    const std::byte before = byte;
    machine.chip.core.schedule_after(random() % kDuration,
                                     [this, &byte] { byte ^= std::byte(1 + random() % 255); });
    const u32 loaded = load(program);
    // The engine follows the link without a check, so the host must restore it before the first call.
    if (&byte >= &link.front() && &byte <= &link.back()) {
      machine.session.run_for(kDuration);  // afterwards, the byte has changed
      byte = before;
    }
    run_program(loaded);
    restore();
  }
  EXPECT_GT(refused, 20u);
  EXPECT_GT(ran, 500u);
}

TEST_F(DamagedPrograms, AreRefusedIfAnySectionIsTruncated) {
  for (ProgramBuffer* const section :
       {&program.record.generic, &program.record.text, &program.record.operations, &program.record.procedures,
        &program.record.kernel_properties, &program.record.descriptors}) {
    const u64 whole = section->size;
    for (section->size = 0; section->size < whole; ++section->size)
      EXPECT_EQ(load(program), kNoId) << section->size;
  }
  EXPECT_NE(load(program), kNoId);
}

TEST_F(DamagedPrograms, AreRefusedIfTheyReferToTheFirmwaresOwnMemory) {
  const u64 lent = host.allocations.begin()->first;
  const u32 loaded = load(program), process = create_process(loaded);
  const auto of_process = std::ranges::find_if(host.allocations, [&](const auto& allocation) {
    return allocation.second.bytes.size() == 2 * host::SharedMemory::kPageSize;
  });
  for (ProgramBuffer* const section :
       {&program.record.generic, &program.record.kernel, &program.record.text, &program.record.operations,
        &program.record.procedures, &program.record.kernel_properties, &program.record.descriptors})
    for (const u64 address : {lent, of_process->first, u64{0x8000}}) {
      const u64 right_one = std::exchange(section->address, address);
      EXPECT_EQ(load(program), kNoId);
      section->address = right_one;
    }
  terminate(loaded, process);
}

// A program may refer to any memory of the host, except to memory that was lent to the firmware.
TEST_F(DamagedPrograms, CanOnlyUseTheHostsMemory) {
  machine.engine.compute = [this](const soc::EngineRun& run) {
    for (const u32 bar : run.bars) {
      const bool is_allocated = std::ranges::any_of(host.allocations, [=](const auto& allocation) {
        return bar - allocation.first < allocation.second.bytes.size();
      });
      EXPECT_FALSE(is_allocated || (bar && bar < chip::kNeuralHostWindowAddress)) << bar;
    }
    ++ran;
  };
  const u32 loaded = load(program), process = create_process(loaded);
  u64 calls = 0;
  for (const bool checks : {true, false}) {
    constexpr u32 kVerifies = 4262;
    set_property(kVerifies, checks);
    for (u64 i = 0; i < offsetof(ProcedureCall, buffers[2]); ++i) {
      ProcedureCall call = host::NeuralProgramCall{loaded, process, 2, 1, input.address, output.address};
      call.statistics = host::describe_buffer(0, 0, input.address, 100);
      std::as_writable_bytes(std::span(&call, 1))[i] ^= std::byte(1 + random() % 255);
      calls += host.send_command(CVRB_CMD_PROCEDURE_CALL, call).acknowledgement == kDone;
      machine.session.run_for(50 * soc::kMicrosecond);
    }
  }
  machine.session.run_for(soc::kMillisecond);
  const auto failed = static_cast<u64>(std::ranges::count(host.events, kCallFailed, &ProgramEvent::status));
  EXPECT_GT(failed, 50u);
  EXPECT_EQ(failed + ran, calls);
  terminate(loaded, process);
}
}  // namespace
