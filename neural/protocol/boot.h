// The start-up protocol between the neural engine's controller and its host. It uses eight scratch registers, a record
// of the host and a table of the firmware, both in the host's memory, to set up the channels:
//
//   firmware                                          host
//     kScratchChannels: number of channels
//     kScratchChannelTableSize, ...: sizes
//     kScratchHandshake: kHandshakeValue               -->
//                                                      kScratchChannels: address of a BootRecord
//                                                 <--  kScratchHandshake: ~kHandshakeValue
//     kScratchChannels: address of the ChannelRows
//     kScratchHandshake: kHandshakeValue               -->
//                                                      initialises its rings (ring.h)
//                                                 <--  kScratchStart: kHandshakeValue
//     kScratchStart: 0                                 -->
//
// Then the firmware requests memory (kMemoryChannel), and accepts commands (commands.h). It also requests memory while
// it handles a command, so the host must answer such requests while it waits for a reply. All memory of the host must
// be in the window chip::kNeuralHostWindowAddress (chip/neural.h).
//
// When the firmware starts, the neural engine must have power and be idle. Firmware that was shut down or has crashed
// may leave the engine without power, busy or hung, so the host must reset the engine before it loads the image again.
#pragma once
#include "common/types.h"

constexpr u32 kHandshakeValue = 0x4E65'7572;

enum ScratchRegister : u32 {
  // Registers during the start-up.
  kScratchChannels = 0,
  kScratchChannelTableSize = 1,  // size of the memory for BootRecord::channel_table
  kScratchChannelRowSize = 2,
  kScratchHeapSize = 3,  // minimum size of BootRecord::extra_heap
  kScratchStart = 3,     // later: the host's start command
  kScratchHandshakeFlag = 4,
  kScratchHandshake = 7,
  // Uses of the same registers after the start command.
  kScratchLock = 0,  // a lock that firmware and host share: kLockTakenValue or kLockAvailableValue
  // Contains kHandshakeValue when the core can be powered off; kScratchHandshake contains it when the core is running
  // again. The firmware does not clear these registers, so the host has to clear them before each sleep.
  kScratchAsleep = 0,
};
constexpr u32 kLockTakenValue = 0, kLockAvailableValue = 0x0203'0100;

// Error information of a firmware that cannot start. The firmware writes the address of this record to
// kScratchHandshake.
struct EarlyPanic {
  u32 code;
  char text[1020];
};

struct BootRecord {
  // The firmware adds this value to the addresses of its messages on kEventChannel, and expects the same addresses in
  // the answers. It changes no other addresses.
  u64 physical_base;
  u64 channel_table;  // address of the memory for the channels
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
  kRequestsFromHost = 0,  // each message is answered in its own entry
  kRequestsFromFirmware = 1,
  kNotificationsFromFirmware = 2,
};

// Indices of the channels in the table.
enum ChannelIndex : u32 {
  kTerminalChannel,           // the firmware's log texts
  kCommandChannel,            // the host's commands
  kDebugChannel,              // the host's queries about the framework
  kBuffersToFirmwareChannel,  // buffers that the host lends
  kBuffersToHostChannel,      // buffers that the firmware returns
  // The firmware requests memory with address 0, the size as the length, and the purpose as the argument. The host
  // answers with the address of the memory, or 0 if there is none. Messages with an address return this memory; the
  // host has to answer them as well.
  kMemoryChannel,
  kEventChannel,  // notifications by the firmware
  kChannelCount
};

struct ChannelRow {
  char name[64];
  u32 direction;
  u32 identifier;  // number of the channel's doorbell
  u64 entry_count;
  u64 entries;  // address of the entries
  u8 unused[168];
};
static_assert(sizeof(ChannelRow) == 256);

struct ChannelEntry {
  u64 address;  // bit 0 is set while the entry belongs to the side that sends requests, see ring.h
  u64 length;
  u64 argument;
  u64 unused[5];
};
static_assert(sizeof(ChannelEntry) == 64);
