// Links several programs into one. The new program contains the procedures of all of them, in order.
#pragma once
#include <span>

#include "neural/engine/programs/building/scratch.h"
#include "neural/engine/programs/sections.h"

struct ProgramPart {
  const ProgramSections& sections;
  MemoryView kernel;
};
u64 linked_program_size(std::span<const ProgramPart> parts);
// `memory` must be zeroed and have at least the size that linked_program_size() returns. The new program's record is at
// its start.
ProgramLoadCommand& link(std::span<const ProgramPart> parts, ScratchAllocator memory);
