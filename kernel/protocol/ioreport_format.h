// The buffer with report channels that the host provides and reads, and the messages of endpoint 4 about it:
//
//   coprocessor                                          host
//     BufferDescriptorWord with address 0             -->
//                                                     <-- BufferDescriptorWord (buffer_word.h)
//     kIoReportFormattedMessage                       -->
//     kIoReportChannelAddedMessage, for each channel  -->
//                                                     <-- kIoReportAcknowledge
//
// When the host starts the endpoint again after it has stopped it, the coprocessor repeats the messages that the host
// has not answered.
//
// To read new values, the host sends kIoReportRefresh and waits for kIoReportRefreshedMessage.
//
// "Sleep count" is the number of waits for interrupts in which the core can keep its state, and "Wake count" is the
// number of those in which it has lost the state nevertheless. Other sleeps are not counted: power-downs, and waits of
// cores without retention. "Power state" has the same counts, but its times include these sleeps.
#pragma once
#include "common/fields.h"

enum IoReportKind : u32 {
  kIoReportSimple = 1,  // one u64
  kIoReportState = 2,   // an IoReportState per element
  kIoReportArray = 3,   // an IoReportElement per element
};

struct IoReportHeader {
  static constexpr u32 kMagic = 'IORb';

  u32 magic;
  u32 channel_count;
  u64 time;  // time of the last update in ticks
};
static_assert(sizeof(IoReportHeader) == 16);

enum IoReportUnit : u64 {
  // For states, and for most of the images' own counters. The duty cycle has it, too, although it is in percent.
  kUnitNone = 0,
  kUnitCount = 0x6400'0000'0000'0000,
  kUnitMicroseconds = 0x0100'0079'0000'0000,
  kUnitBytes = 0x0900'8200'0000'0000,
};

// The channels follow the header directly, each with its values.
struct IoReportChannel {
  static constexpr u32 kNamesChangedFlag = 1;  // a bit in `flags`: names of elements have changed

  u64 id;  // eight characters
  u32 kind;
  u32 category;
  char name[16];  // padded with zeros, not necessarily terminated
  char group[16];
  u64 unit;  // IoReportUnit
  u64 provider;
  u64 context;
  u32 count;
  u32 flags;
};
static_assert(sizeof(IoReportChannel) == 80);

struct IoReportState {
  u64 first;
  u64 second;
  u64 name;
};

struct IoReportElement {
  u64 value;
  u64 name;
};

constexpr u64 ioreport_values_size(u32 kind, u32 count) {
  switch (kind) {
    case kIoReportSimple: return sizeof(u64);
    case kIoReportState: return sizeof(IoReportState) * u64{count};
    case kIoReportArray: return sizeof(IoReportElement) * u64{count};
    default: return 0;
  }
}

// Packs up to eight characters, with the first one in the highest byte. Used for channel ids and element names.
constexpr u64 pack_name(const char* text) {
  u64 packed = 0;
  for (int shift = 56; shift >= 0 && *text; shift -= 8) {
    const u64 character = static_cast<u8>(*text);
    packed |= character << shift;
    ++text;
  }
  return packed;
}

constexpr u64 kIoReportBufferSize = 256 << 10;  // requested with a BufferDescriptorWord

// Messages from the coprocessor.
constexpr u64 kIoReportRefreshedMessage = 0x40'0000'0000'0000;
constexpr u64 kIoReportChannelAddedMessage = 0x80'0000'0000'0000;  // waits for the host's acknowledgement
constexpr u64 kIoReportFormattedMessage = 0xC0'0000'0000'0000;

// Messages from the host.
enum IoReportCommand : u32 { kIoReportSetBuffer = 0, kIoReportRefresh = 1, kIoReportAcknowledge = 2 };

union IoReportRequest {
  u64 word = 0;
  Field64<54, 55> command;  // with kIoReportSetBuffer, the message is a BufferDescriptorWord
};
