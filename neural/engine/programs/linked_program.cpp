#include "neural/engine/programs/linked_program.h"

#include <algorithm>
#include <vector>

#include "neural/engine/programs/building/linker.h"
#include "neural/framework/objects/logger.h"

std::unique_ptr<const HostAllocation> linkPrograms(std::span<const CQtxProgram* const> programs,
                                                   CSharedMemory& host) {
  std::vector<std::unique_ptr<HostMemory>> kernels;
  std::vector<ProgramPart> parts;
  for (const CQtxProgram* const program : programs) {
    const ProgramBuffer& kernel = program->sections().record.kernel;
    kernels.push_back(std::make_unique<HostMemory>(kernel.address, kernel.size));
    parts.push_back({program->sections(), *kernels.back()});
  }
  const u64 size = linked_program_size(parts);
  auto memory = std::make_unique<const HostAllocation>(host, size, MemoryTag("PROG"));
  ZQM_ASSERT_TEXT(memory->address(), "pMemory");
  std::fill_n(reinterpret_cast<u8*>(memory->address()), size, u8{0});
  link(parts, {memory->address(), memory->size()});
  return memory;
}
