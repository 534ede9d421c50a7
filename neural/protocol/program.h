// Programs for the neural engine, as the host sends them, and the calls of their procedures. A program consists of nine
// sections in the host's memory. The engine reads them there, so the host must neither release nor change them as long
// as the program is loaded. The host sends these commands (commands.h), in this order:
//
//   command                     record              effect
//   CVRB_CMD_LOAD_PROGRAM       ProgramLoadCommand  the reply contains the program's number
//   CVRB_CMD_CREATE_PROCESS     ProcessCommand      the reply contains the process's number
//   CVRB_CMD_PROCEDURE_CALL     ProcedureCall       the reply arrives before the call begins
//   CVRB_CMD_TERMINATE_PROCESS  ProcessCommand      the reply arrives when all calls of the process have ended
//   CVRB_CMD_UNLOAD_PROGRAM     ProgramCommand      fails while the program has processes
//
// Each call ends with a ProgramEvent (host_calls.h): kCallDone or kCallFailed. Only then may the host reuse the call's
// buffers. If the reply is kFailed, because of an invalid priority or length, there is no event; the event reports all
// other errors. Each process can have eight calls at a time; further ones fail. They run in the order in which the host
// sends them, whatever their priorities are. An urgent call can only overtake calls of other processes.
//
// The firmware does not abort a call that hangs: the host has to limit the time that it waits, and then terminate the
// process. This aborts the process's calls, except those that are about to complete. It can take more than two seconds.
// After a hang or an error of one call, the firmware may run other calls again from their beginning, so the output
// buffers of a call must not overlap with its input buffers.
#pragma once
#include "common/fields.h"
#include "neural/protocol/host_calls.h"
#include "neural/protocol/task_descriptor.h"

struct ProgramBuffer {
  u8 valid;  // only bit 0 is used
  u8 unused[3];
  // Number by which Operation::bars refers to the buffer. The program's text, its kernel and the buffers of its calls
  // need different numbers.
  u32 index;
  u32 type;
  u32 unused2[3];
  u64 address, size;
  u64 unused3;
};
static_assert(sizeof(ProgramBuffer) == 48);
constexpr u32 kOutputBufferType = 1;  // type of an output buffer in a call

// The records of the host's commands about programs. In a command, the record follows the CommandHeader (commands.h).
// `kernel`, `kernel_properties`, `debug` and `procedure_properties` are optional.
struct ProgramLoadCommand {
  ProgramBuffer generic, kernel, text, operations, procedures, kernel_properties, descriptors, debug,
      procedure_properties;
  u32 program;  // set in the reply
  u32 unused;
};
static_assert(sizeof(ProgramLoadCommand) == 440);

struct ProcessCommand {
  u32 program, process;
};
struct ProgramCommand {
  u32 program;
};
constexpr u32 kNoId = 0xFFFF'FFFF;

constexpr u32 kMaxCallBuffers = 64;
struct ProcedureCall {
  u32 program, process, procedure;
  u32 unused;
  u32 priority;  // 2 to 7; 2 is the most urgent
  u32 unused2;
  u64 uuid;  // for the host's own use
  u32 buffer_count;
  u32 unused3;
  ProgramBuffer statistics;
  ProgramBuffer buffers[kMaxCallBuffers];  // the command may end after the last buffer in use
};
static_assert(sizeof(ProcedureCall) == 3160);

// The sections of a program. Each begins with a head that contains the number of entries.
struct GenericSection {
  static constexpr u32 kMaxBuffers = 512;
  u32 engines;
  u32 cores[128];  // number of cores of each engine
  u32 count;       // number of ProgramBuffer entries; each contains the minimum size of a call's buffer
};
static_assert(sizeof(GenericSection) == 520);

struct OperationSection {
  static constexpr u32 kMaxOperations = 32;
  u32 count;
};
struct Operation {
  static constexpr u32 kMaxBaseAddresses = 8, kMaxType = 3;
  u32 type;  // 0: runs on the engine; other types are only allowed with ProcedureContent::kActions
  u16 first_descriptor;
  u16 first_size;  // not used
  u16 last_descriptor;
  u16 cores;
  u32 bar_count;
  struct BaseAddressRegister {
    u32 index;   // number of the engine's base address register
    u32 buffer;  // the buffer whose address the register receives
  } bars[32];
};
static_assert(sizeof(Operation) == 272);

struct ProcedureSection {
  static constexpr u32 kMaxProcedures = 32;
  u32 count;
  u32 unused;
};
struct Procedure {
  u64 offset, size;  // position of the content in the section
};
struct ProcedureContent {
  enum Type : u32 { kOperation = 0, kActions = 2 };
  u32 unused;
  u32 type;
  u32 event_masks;  // number of event masks; 1 for an operation
  u32 unused2[3];
  u64 event_mask;  // offset of the first EventMask from the content's start
};
struct EventMask {
  static constexpr u32 kMaxActions = 16, kStartOperationActionType = 0;
  u32 count;
  struct Action {
    u32 type, unused, operation;
  } actions[kMaxActions];
  u32 unused[3];
};
static_assert(sizeof(EventMask) == 208);
// Offsets of the number of actions and of their table, in the content of a list of actions.
constexpr u64 kActionCountOffset = 140, kActionTableOffset = 144;
struct ProcedureActionEntry {
  u32 property;  // offset of the action's data from the start of the list's content
  u32 unused;
};

struct KernelPropertySection {
  u32 count;
  u32 unused;
};
struct KernelProperty {
  u64 unused;
  u64 offset, size;  // position in the kernel-property section
};

struct TaskDescriptorSection {
  u32 count;
};
struct TaskDescriptorProperty {
  u32 task;
  u32 offset, size;  // position in the text section
  u32 unused[9];
};
static_assert(sizeof(TaskDescriptorProperty) == 48);
