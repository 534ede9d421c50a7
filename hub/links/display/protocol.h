// "pyx-control": through it the host connects the always-on processor with the display's coprocessor, and tests the link.
#pragma once
#include "common/types.h"

enum DisplayControlProperty : u32 {
  kDisplayLinkEnable = 208,
  kDisplayLinkMemory = 209,  // DisplayLinkMemory
};
struct DisplayLinkMemory {
  u64 address, size;  // half of it for each direction
};

enum DisplayControlCommand : u32 {
  kDisplayEcho = 0,      // data, which the display's coprocessor sends back
  kDisplayEchoes = 27,   // answers the DisplayEcho records of what came back
  kDisplayRepeat = 31,   // DisplayRepetition
  kDisplayEchoed = 160,  // data that has come back
};
constexpr u16 kDisplayTest = 32;  // the packets' type

struct [[gnu::packed]] DisplayEcho {
  static constexpr u32 kLongest = 63;

  u64 sent, answered, received;  // ticks; the second as the other side counts
  u8 is_received;
  u8 size;
  u8 data[kLongest];
};
static_assert(sizeof(DisplayEcho) == 89);

struct DisplayRepetition {
  static constexpr u32 kRepeats = 1, kLongest = 32;

  u32 mode;
  u32 first_delay, period;  // microseconds
  u32 left;                 // how often
  u32 counter;              // the byte of the data that grows each time
  u32 command;              // of this service
  u32 size;
  u8 data[kLongest];
};
static_assert(sizeof(DisplayRepetition) == 60);
