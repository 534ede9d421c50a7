// Makes a program of task descriptors alone, and the call that runs it. Its one operation goes through all of them. This
// is for programs that the firmware makes itself: the host brings its own.
#pragma once
#include "neural/engine/programs/building/scratch.h"
#include "neural/protocol/program.h"

struct _sBufListScratch {
  u64 address, size;
};

// What belongs to the tasks; each list has an entry for each of them, empty where a task has no such data.
struct ProgramParts {
  u32 count;
  const _sBufListScratch *descriptors, *kernels, *outputs, *inputs, *others;
};

// Everything is copied into the memory, which the program needs as long as it exists. False: it is too small.
bool BuildAProgramFromScratch(ProgramLoad& record, ProcedureCall& call, Scratch memory,
                              const ProgramParts& parts);
