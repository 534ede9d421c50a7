// Links several programs into one. The new program contains the procedures of all of them, in order.
#pragma once
#include <span>

#include "neural/engine/programs/building/scratch.h"
#include "neural/engine/programs/sections.h"

struct LinkedPart {
  const ProgramSections& sections;
  MemoryView kernel;
};
u64 size_of_linked(std::span<const LinkedPart> parts);
// `memory` must be zeroed and have at least the size that size_of_linked() returns. The new program's record is at its
// start.
ProgramLoad& link(std::span<const LinkedPart> parts, ScratchAllocator memory);
