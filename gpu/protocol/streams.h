// Command streams. Each piece of GPU work contains a stream of commands that describe how the firmware has to run this
// work. Commands have different lengths. Each begins with a word that contains its type and small operands; larger
// operands follow. The stream of compute work, for example, needs these commands:
//
//   GpuComputeStartCommand            starts the work, or resumes it if it was stopped
//   WaitEvent with kComputeWorkDone   waits until the work has ended or was stopped
//   GpuComputeEndCommand              if the work was stopped, lets it continue at the start command later (`resume`)
//   Retire                            writes the stamp of the GpuComputeEndCommand
//
// The `stamp` and `stamp_word` of the command that ends the work must be those of the work's GpuCompletion.
#pragma once
#include "gpu/protocol/channel.h"
#include "gpu/protocol/commands.h"
#include "gpu/protocol/data_masters.h"
#include "gpu/protocol/memory.h"

enum KPQSKUCommandType : u32 {
  KPQSKUCommandTypeWaitEvent = 1,
  KPQSKUCommandTypePostEvent = 3,
  KPQSKUCommandTypeRegWrite8,
  KPQSKUCommandTypeRegWrite32,
  KPQSKUCommandTypeRegWrite64,
  KPQSKUCommandTypeRegWriteStream,  // not supported
  KPQSKUCommandTypeRegRead8,
  KPQSKUCommandTypeRegRead32,
  KPQSKUCommandTypeRegRead64,
  KPQSKUCommandTypeRegPoll32,
  KPQSKUCommandTypeRegPoll64,
  KPQSKUCommandTypeJump,  // not supported
  KPQSKUCommandTypeMemWrite32,
  KPQSKUCommandTypeMemWrite64,
  KPQSKUCommandTypeMemRead32,
  KPQSKUCommandTypeMemRead64,
  KPQSKUCommandTypeSetCondition = 21,
  KPQSKUCommandTypeAlu,
  KPQSKUCommandTypeAddImmediate,
  KPQSKUCommandTypeRetire,
  KPQSKUCommandTypeTimestamp,
  KPQSKUCommandTypeTrace,
  KPQSKUCommandTypeParameterBuffer,
  KPQSKUCommandTypeCall,    // not supported
  KPQSKUCommandTypeReturn,  // not supported
  KPQSKUCommandTypeBranch,
  KPQSKUCommandTypePerfCounter,
  KPQSKUCommandTypeFragmentCounter,
  KPQSKUCommandTypeRegBlockCopy,
  KPQSKUCommandTypeVertexStart,
  KPQSKUCommandTypeVertexEnd,
  KPQSKUCommandTypeFragmentStart,
  KPQSKUCommandTypeFragmentEnd,
  KPQSKUCommandTypeFragmentStart2,
  KPQSKUCommandTypeFragmentEnd2,
  KPQSKUCommandTypeComputeStart = 41,
  KPQSKUCommandTypeComputeEnd,
};

enum GpuOperand : u32 { kRegister0, kRegister1, kImmediate };  // an immediate operand follows in the stream

union GpuStreamWord {
  u32 word = 0;
  Field32<0, 5> type;

  // For WaitEvent: the GpuInterrupts to wait for (layout.h). The stream contains their bits for instance 0; the
  // firmware shifts them left by the number of the instance that runs the stream.
  Field32<6, 31> events;

  Bit32<25> to_interrupt_thread;  // for PostEvent: `posted` contains events of the interrupt thread
  Field32<26, 31> posted;

  Field32<12, 31> register_offset;  // for RegWrite, RegRead and RegPoll
  Field32<8, 11> written;
  Bit32<11> read_into;

  Field32<28, 31> stored;  // for MemWrite
  Bit32<31> destination;   // for MemRead, Alu and AddImmediate: number of the register for the result

  Field32<27, 30> tested;  // for SetCondition
  Bit32<31> is_not_zero;
  Field32<23, 26> first;  // for Alu
  Field32<27, 30> second;
  Field32<19, 22> operation;
  Field32<27, 30> source;  // for AddImmediate
  Field32<11, 26> addend;

  Bit32<31> ends_pass;     // for Retire: the data master begins no more work in this kpqCompletionPass()
  Bit32<31> is_start;      // for Timestamp, PerfCounter and FragmentCounter: 1: work starts, 0: work ends
  Field32<16, 31> event;   // for Trace
  Field32<17, 24> buffer;  // for ParameterBuffer
  Bit32<25> is_vertex;
  Field32<26, 29> instance;
  Bit32<30> binds;
  Bit32<31> unbinds;
  Bit32<7> is_conditional;  // for Branch
  Field32<8, 31> distance;  // signed, in bytes from this command
  Field32<7, 31> count;     // for RegBlockCopy: number of GpuRegisterCopy records
  Bit32<6> from_registers;
};

// Addresses to which the firmware writes the start time and the end time of work. GpuTimeRange: the first start and the
// last end of several pieces of work, in ticks. GpuStampAddresses: the times of a single piece of work, in nanoseconds;
// these addresses are in memory that the GPU can read. Work that the GPU has skipped or lost does not change any times.
//
// Each data master only has registers for the times of its last work. If two of its instances end their work within a
// few microseconds, both pieces of work can get the times of the later one.
struct [[gnu::packed]] GpuTimeRange {
  GpuPointer<u64> first, last;
};
struct [[gnu::packed]] GpuStampAddresses {
  GpuPointer<u64> start, end;
};

struct [[gnu::packed]] GpuTimestampCommand {
  u32 word;
  // Counts the GPU's busy time. Each queue needs its own counter: if queues share one, each of their GpuTimeSlices also
  // counts the work of the others that runs at the same time, and all of them get less GPU time than other clients.
  GpuPointer<u64> usage_counter;
  GpuPointer<GpuTimeRange> range;
  Padding<0x14, 0x1C> gap_14;
  GpuPointer<GpuChannelContext> context;
  GpuPointer<GpuStampAddresses> stamps;
  u32 identifier;
  Padding<0x30, 0x34> gap_30;
};
static_assert(offsetof(GpuTimestampCommand, context) == 0x1C && sizeof(GpuTimestampCommand) == 0x34);

template <typename Value>  // u32 or u64
struct [[gnu::packed]] GpuPollCommand {
  u32 word;
  Value mask, value;
};
static_assert(sizeof(GpuPollCommand<u32>) == 12 && sizeof(GpuPollCommand<u64>) == 20);

struct [[gnu::packed]] GpuMemoryAccessCommand {  // for MemRead and MemWrite; an immediate operand follows
  u32 word;
  u64 address;
};
static_assert(sizeof(GpuMemoryAccessCommand) == 12);

struct [[gnu::packed]] GpuTraceCommand {
  u32 word;
  u64 arguments[4];
};
static_assert(sizeof(GpuTraceCommand) == 0x24);

struct [[gnu::packed]] GpuPerfCounterCommand {
  u32 word, arguments[2];
  GpuPointer<u32> work;
};
static_assert(sizeof(GpuPerfCounterCommand) == 0x14);

struct [[gnu::packed]] GpuPartialRenderCommand {
  u32 word;
  GpuPointer<GpuPixelWork> work;
};
static_assert(sizeof(GpuPartialRenderCommand) == 0xC);

struct [[gnu::packed]] GpuRegisterCopy {
  GpuPointer<u64> memory;
  u32 register_offset;
  Padding<0xC, 0x10> gap_c;
};
static_assert(sizeof(GpuRegisterCopy) == 0x10);

// A value for pixel work that is only valid while `current` is below `end`.
struct [[gnu::packed]] GpuProgressWord {
  GpuPointer<s32> current;
  s32 end;
  Padding<0xC, 0x10> gap_c;
  u32 value;
};
static_assert(offsetof(GpuProgressWord, value) == 0x10 && sizeof(GpuProgressWord) == 0x14);

// The commands that start and end work. In all start commands, `context_high` contains the number of the translation
// context, which selects the work's page tables (GpuStateArea::page_tables). It must be below 64: while the work runs,
// the firmware only sees the lowest 6 bits, and would use another context's memory.
struct [[gnu::packed]] GpuVertexStartCommand {
  u32 word;
  GpuPointer<u32> words;       // values of the registers kVertexWork32BitRegisters
  GpuPointer<u64> long_words;  // values of the registers kVertexWork64BitRegisters
  GpuPointer<GpuParameterBuffer> buffer;
  GpuPointer<GpuGeometryState> geometry;
  GpuPointer<GpuVertexInstance> instances;
  GpuPointer<GpuChannelContext> context;
  u32 context_high;
  Padding<0x38, 0x3C> gap_38;
  u32 context_low, buffer_id, is_skipped;
  Padding<0x48, 0x4C> gap_48;
  u32 trace;
  Padding<0x50, 0x54> gap_50;
  GpuPointer<GpuStoredVertexWork> stored;
  Padding<0x5C, 0x6C> gap_5c;
  u32 identifier;
  Padding<0x70, 0x74> gap_70;
};
static_assert(offsetof(GpuVertexStartCommand, context_low) == 0x3C &&
              offsetof(GpuVertexStartCommand, trace) == 0x4C &&
              offsetof(GpuVertexStartCommand, stored) == 0x54 &&
              offsetof(GpuVertexStartCommand, identifier) == 0x6C && sizeof(GpuVertexStartCommand) == 0x74);

struct [[gnu::packed]] GpuVertexEndCommand {
  u32 word;
  GpuPointer<GpuGeometryState> geometry;
  GpuPointer<GpuParameterBuffer> buffer;
  GpuPointer<GpuVertexInstance> instances;
  u64 trace;
  Padding<0x24, 0x28> gap_24;
  u32 saves_nothing;
  GpuPointer<GpuStoredVertexWork> stored;
  Padding<0x34, 0x38> gap_34;
  u32 identifier;
  GpuPointer<u32> stamp_word;
  u32 stamp;
  Padding<0x48, 0x4C> gap_48;
  s32 resume;  // distance from this command to the one at which stopped work continues
  Padding<0x50, 0x54> gap_50;
};
static_assert(offsetof(GpuVertexEndCommand, saves_nothing) == 0x28 &&
              offsetof(GpuVertexEndCommand, identifier) == 0x38 &&
              offsetof(GpuVertexEndCommand, resume) == 0x4C && sizeof(GpuVertexEndCommand) == 0x54);

struct [[gnu::packed]] GpuFragmentStartCommand {
  u32 word;
  GpuPointer<u32> words;       // values of the registers kPixelWork32BitRegisters
  GpuPointer<u64> long_words;  // values of the registers kPixelWork64BitRegisters
  GpuPointer<GpuGeometryState> geometry;
  GpuPointer<GpuPixelInstance> instances;
  GpuPointer<u32> partial_render_requested, partial_renders, is_skipped;
  GpuPointer<GpuChannelContext> context;
  GpuPointer<GpuPixelWork> work;
  u32 context_high;
  Padding<0x50, 0x54> gap_50;
  u32 context_low, buffer_id, may_skip;
  Padding<0x60, 0x64> gap_60;
  u32 trace;
  Padding<0x68, 0x6C> gap_68;
  GpuPointer<GpuStoredPixelWork> stored;
  GpuPointer<GpuProgressWord> progress;
  Padding<0x7C, 0x88> gap_7c;
  u32 identifier;
};
static_assert(offsetof(GpuFragmentStartCommand, context_low) == 0x54 &&
              offsetof(GpuFragmentStartCommand, trace) == 0x64 &&
              offsetof(GpuFragmentStartCommand, stored) == 0x6C &&
              offsetof(GpuFragmentStartCommand, identifier) == 0x88 &&
              sizeof(GpuFragmentStartCommand) == 0x8C);

struct [[gnu::packed]] GpuFragmentEndCommand {
  u32 word, identifier;
  Padding<0x8, 0xC> gap_8;
  GpuPointer<u32> stamp_word;
  u32 stamp;
  Padding<0x18, 0x1C> gap_18;
  GpuPointer<GpuGeometryState> geometry;
  GpuPointer<GpuParameterBuffer> buffer;
  Padding<0x2C, 0x34> gap_2c;
  GpuPointer<GpuPixelInstance> instances;
  GpuPointer<u32> stop_requested, renders_part;
  u64 trace;
  GpuPointer<GpuPixelWork> work;
  Padding<0x5C, 0x64> gap_5c;
  GpuPointer<GpuStoredPixelWork> stored;
  Padding<0x6C, 0x70> gap_6c;
  s32 resume;
};
static_assert(offsetof(GpuFragmentEndCommand, stamp_word) == 0xC &&
              offsetof(GpuFragmentEndCommand, geometry) == 0x1C &&
              offsetof(GpuFragmentEndCommand, instances) == 0x34 &&
              offsetof(GpuFragmentEndCommand, stored) == 0x64 &&
              offsetof(GpuFragmentEndCommand, resume) == 0x70 && sizeof(GpuFragmentEndCommand) == 0x74);

struct [[gnu::packed]] GpuStandaloneFragmentStartCommand {
  u32 word;
  GpuPointer<u32> words;       // values of the registers kStandalonePixelWork32BitRegisters
  GpuPointer<u64> long_words;  // values of the registers kStandalonePixelWork64BitRegisters
  Padding<0x14, 0x1C> gap_14;
  GpuPointer<GpuPixelInstance> instances;
  GpuPointer<GpuChannelContext> context;
  u32 context_high;
  Padding<0x30, 0x34> gap_30;
  u32 context_low, is_skipped;
  Padding<0x3C, 0x40> gap_3c;
  u32 trace;
  GpuPointer<GpuStoredPixelWork> stored;
  GpuPointer<GpuProgressWord> progress;
  u32 identifier;
  Padding<0x58, 0x5C> gap_58;
};
static_assert(offsetof(GpuStandaloneFragmentStartCommand, instances) == 0x1C &&
              offsetof(GpuStandaloneFragmentStartCommand, context_low) == 0x34 &&
              offsetof(GpuStandaloneFragmentStartCommand, trace) == 0x40 &&
              sizeof(GpuStandaloneFragmentStartCommand) == 0x5C);

struct [[gnu::packed]] GpuStandaloneFragmentEndCommand {
  u32 word;
  GpuPointer<GpuPixelInstance> instances;
  u64 trace;
  Padding<0x14, 0x18> gap_14;
  u32 is_finished;
  GpuPointer<GpuStoredPixelWork> stored;
  u32 identifier;
  Padding<0x28, 0x2C> gap_28;
  GpuPointer<u32> stamp_word;
  u32 stamp;
  Padding<0x38, 0x3C> gap_38;
  s32 resume;
  Padding<0x40, 0x44> gap_40;
};
static_assert(offsetof(GpuStandaloneFragmentEndCommand, is_finished) == 0x18 &&
              offsetof(GpuStandaloneFragmentEndCommand, stamp_word) == 0x2C &&
              offsetof(GpuStandaloneFragmentEndCommand, resume) == 0x3C &&
              sizeof(GpuStandaloneFragmentEndCommand) == 0x44);

struct [[gnu::packed]] GpuComputeStartCommand {
  u32 word;
  Padding<0x4, 0xC> gap_4;
  GpuPointer<u64> long_words;  // values of the registers kComputeWork64BitRegisters
  GpuPointer<GpuComputeInstance> instances;
  GpuPointer<GpuChannelContext> context;
  u32 context_high;
  Padding<0x28, 0x2C> gap_28;
  u32 context_low;
  Padding<0x30, 0x34> gap_30;
  u32 trace;
  Padding<0x38, 0x3C> gap_38;
  GpuPointer<GpuStoredComputeWork> stored;
  Padding<0x44, 0x48> gap_44;
  u32 identifier;
};
static_assert(offsetof(GpuComputeStartCommand, long_words) == 0xC &&
              offsetof(GpuComputeStartCommand, context_low) == 0x2C &&
              offsetof(GpuComputeStartCommand, trace) == 0x34 &&
              offsetof(GpuComputeStartCommand, stored) == 0x3C &&
              offsetof(GpuComputeStartCommand, identifier) == 0x48 && sizeof(GpuComputeStartCommand) == 0x4C);

struct [[gnu::packed]] GpuComputeEndCommand {
  u32 word;
  GpuPointer<GpuComputeInstance> instances;
  u64 trace;
  Padding<0x14, 0x1C> gap_14;
  GpuPointer<GpuStoredComputeWork> stored;
  Padding<0x24, 0x28> gap_24;
  u32 identifier;
  GpuPointer<u32> stamp_word;
  u32 stamp;
  Padding<0x38, 0x3C> gap_38;
  s32 resume;
  Padding<0x40, 0x48> gap_40;
};
static_assert(offsetof(GpuComputeEndCommand, stored) == 0x1C &&
              offsetof(GpuComputeEndCommand, identifier) == 0x28 &&
              offsetof(GpuComputeEndCommand, resume) == 0x3C && sizeof(GpuComputeEndCommand) == 0x48);

// The registers that the words of the start commands are written to, in this order.
constexpr u32 kVertexWork32BitRegisters[] = {0x14C88, 0x10130, 0x10120, 0x10128, 0x14C78, 0x14C68,
                                             0x14C70, 0x14C80, 0x14CA8, 0x10170, 0x10168};
constexpr u32 kVertexWork64BitRegisters[] = {0x10140, 0x14820, 0x14C98, 0x14CA0, 0x10148, 0x10138, 0x10108,
                                             0x10110, 0x10118, 0x14C38, 0x14C30, 0x14C20, 0x11850};
// Bit 0 of this register must be set if the host may skip pixel work (GpuFragmentStartCommand::is_skipped) whose vertex
// work has run. Otherwise, that vertex work keeps its pages of the parameter buffer. If it needs more pages than there
// are, no other work runs any more.
constexpr u32 kPixelMemoryReturnModeRegister = 0x14648;
constexpr u32 kPixelWork32BitRegisters[] = {0x15378, 0x15380, 0x15120, 0x15128, 0x15130, 0x15138,
                                            0x15140, 0x15148, 0x16038, 0x10050, 0x15300, 0x15308,
                                            0x15358, 0x14658, 0x14610, 0x14648, 0x16030};
constexpr u32 kStandalonePixelWork32BitRegisters[] = {0x15378, 0x15380, 0x15120, 0x15128, 0x15130,
                                                      0x15138, 0x15140, 0x15148, 0x16038, 0x16030,
                                                      0x10050, 0x15300, 0x15308, 0x15358, 0x14648};
constexpr u32 kPixelWork64BitRegisters[] = {
    0x10008, 0x15368, 0x15370, 0x10018, 0x15108, 0x15100, 0x15110, 0x15020, 0x15210, 0x15320, 0x15310,
    0x15318, 0x15328, 0x15330, 0x15338, 0x15340, 0x15400, 0x15420, 0x15408, 0x15428, 0x153C0, 0x15410,
    0x153C8, 0x15430, 0x153D0, 0x15418, 0x153D8, 0x15438, 0x16040, 0x16090, 0x16048, 0x10038, 0x11890};
constexpr u32 kStandalonePixelWork64BitRegisters[] = {
    0x10008, 0x15368, 0x15370, 0x10018, 0x15108, 0x15100, 0x15110, 0x15020, 0x15210, 0x15320, 0x15310,
    0x15318, 0x15328, 0x15330, 0x15338, 0x15340, 0x15400, 0x15420, 0x15408, 0x15428, 0x153C0, 0x15410,
    0x153C8, 0x15430, 0x153D0, 0x15418, 0x153D8, 0x15438, 0x16040, 0x10038, 0x11890};
constexpr u32 kComputeWork64BitRegisters[] = {0x14020, 0x14000, 0x118D0};
