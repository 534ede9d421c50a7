// Programs for the neural engine, as the host hands them over, and the calls of their procedures. A program is nine
// sections in the host's memory; the engine fetches its task descriptors from there as long as it is loaded.
#pragma once
#include "common/fields.h"
#include "neural/protocol/host_calls.h"
#include "neural/protocol/task_descriptor.h"

struct ProgramBuffer {
  u8 valid;  // bit 0
  u8 unused[3];
  u32 index;  // its number among the program's buffers
  u32 type;
  u32 unused2[3];
  u64 address, size;
  u64 unused3;
};
static_assert(sizeof(ProgramBuffer) == 48);
constexpr u32 kOutputBuffer = 1;  // the type, in calls

// The records of the commands, behind their headers.
struct ProgramLoad {
  ProgramBuffer generic, kernel, text, operations, procedures, kernel_properties, descriptors, debug,
      procedure_properties;
  u32 program;  // in the reply
  u32 unused;
};
static_assert(sizeof(ProgramLoad) == 440);

struct ProcessCommand {
  u32 program, process;
};
struct ProgramCommand {
  u32 program;
};
constexpr u32 kNoId = 0xFFFF'FFFF;

constexpr u32 kCallBuffers = 64;
struct ProcedureCall {
  u32 program, process, procedure;
  u32 unused;
  u32 priority;  // 2 to 7, the first is the most urgent
  u32 unused2;
  u64 uuid;  // for the host alone
  u32 buffer_count;
  u32 unused3;
  ProgramBuffer statistics;
  ProgramBuffer buffers[kCallBuffers];
};
static_assert(sizeof(ProcedureCall) == 3160);

// The sections.
struct GenericSection {
  static constexpr u32 kMostBuffers = 512;
  u32 engines;
  u32 cores[128];
  u32 buffer_count;
  ProgramBuffer buffers[];  // their sizes are the least that a call must bring
};

struct Operation {
  static constexpr u32 kMost = 32, kMostBars = 8;
  u32 type;  // 0: on the engine
  u16 first_descriptor;
  u16 unused;
  u16 last_descriptor;
  u16 cores;
  u32 bar_count;
  struct Bar {
    u32 index;   // of the engine's base-address register
    u32 buffer;  // whose address goes there
  } bars[32];
};
static_assert(sizeof(Operation) == 272);

struct Procedure {
  static constexpr u32 kMost = 32;
  u64 offset, size;  // of its content in the section
};
struct ProcedureContent {
  u32 unused;
  u32 type;  // 0: one operation on the engine
  u32 event_masks;
  u32 unused2[3];
  u64 event_mask;  // from the content's start
};
struct EventMask {
  u32 actions;
  u32 type, unused, operation;  // of the first one
};

struct DescriptorProperty {
  u32 task;
  u32 offset, size;  // in the text section
  u32 unused[9];
};
static_assert(sizeof(DescriptorProperty) == 48);
