// How the neural engine's controller and its host agree on where their channels are: over eight scratch registers, a
// record of the host and a table of the firmware, both in the host's memory.
#pragma once
#include "common/types.h"

// Announces a step; the host answers the first one with the complement.
constexpr u32 kHandshake = 0x4E65'7572;

enum ScratchRegister : u32 {
  // The firmware's first words, and what it writes there when the channels are ready.
  kScratchChannels = 0,  // then the table's address; in between the host's record
  kScratchTableSize = 1,
  kScratchRowSize = 2,
  kScratchHeapSize = 3,  // the least that it wants besides its own memory
  kScratchGo = 3,        // later: the host's last word, which the firmware clears
  kScratchFlag = 4,
  kScratchStep = 7,
  // From the go on.
  kScratchToken = 0,  // who of the two has it
  kScratchAsleep =
      0,  // the handshake word when the firmware's core can lose its power; in kScratchStep: it is back
};
constexpr u32 kTokenTaken = 0, kTokenAvailable = 0x0203'0100;

// What a firmware leaves that cannot even start; its address stands in kScratchStep.
struct EarlyPanic {
  u32 code;
  char text[1020];
};

struct BootRecord {
  u64 physical_base;  // what the host's addresses of the firmware's calls have more than the firmware's own
  u64 channel_table;  // memory for it
  u64 host_values[2];
  u64 extra_heap;
  u64 extra_heap_size;  // 0: none
  u32 platform;
  u32 unused[13];
  u32 argument_count;
  u32 arguments[];
};
static_assert(offsetof(BootRecord, arguments) == 108 && sizeof(BootRecord) == 112);

enum ChannelDirection : u32 {
  kHostAsks = 0,  // each message is answered in its own entry
  kFirmwareAsks = 1,
  kFirmwareTells = 2,
};

// Where each channel stands in the table.
enum ChannelIndex : u32 {
  kTerminalChannel,    // the firmware's texts
  kCommandChannel,     // what the host wants
  kDebugChannel,       // its looks into the framework
  kBuffersInChannel,   // buffers that it lends
  kBuffersOutChannel,  // and gets back
  kMemoryChannel,      // memory that the firmware asks for
  kEventChannel,       // what happened
  kChannels
};

struct ChannelRow {
  char name[64];
  u32 direction;
  u32 identifier;  // its doorbell
  u64 entry_count;
  u64 entries;  // address
  u8 unused[168];
};
static_assert(sizeof(ChannelRow) == 256);

struct ChannelEntry {
  u64 address;  // bit 0 tells whose turn it is
  u64 length;
  u64 argument;
  u64 unused[5];
};
static_assert(sizeof(ChannelEntry) == 64);
