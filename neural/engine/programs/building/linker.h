// Makes one program of several: its procedures are all of theirs, in their order.
#pragma once
#include <span>

#include "neural/engine/programs/building/scratch.h"
#include "neural/engine/programs/sections.h"

struct LinkedPart {
  const ProgramSections& sections;
  MemoryView kernel;
};
u64 size_of_linked(std::span<const LinkedPart> parts);
// Into memory that is empty and as large as that. The record is the first thing in it.
ProgramLoad& link(std::span<const LinkedPart> parts, Scratch memory);
