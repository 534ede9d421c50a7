// Builds a program from task descriptors, and the call that runs it. All descriptors form a single operation. This is
// for programs that the firmware creates itself; the host sends complete programs.
#pragma once
#include "neural/engine/programs/building/scratch.h"
#include "neural/protocol/program.h"

struct _sBufListScratch {
  u64 address, size;
};

// The data of the tasks. Each list has one entry per task, which is empty if the task has no such data.
struct ProgramParts {
  u32 count;
  const _sBufListScratch *descriptors, *kernels, *outputs, *inputs, *others;
};

// Copies everything into `memory`, which must exist as long as the program. Returns false if the memory is too small.
bool BuildAProgramFromScratch(ProgramLoadCommand& record, ProcedureCall& call, ScratchAllocator memory,
                              const ProgramParts& parts);
