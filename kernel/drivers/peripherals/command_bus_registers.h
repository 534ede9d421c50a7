// The registers of the two-wire master. It executes the words that are pushed into its command FIFO and keeps what chips
// answer in another one.
#pragma once
#include "common/two_wire_word.h"

namespace command_bus {

// Parts of a command; the rest of it is a byte, or how many to read.
constexpr u32 kStart = decltype(TwoWireWord::start)::in_place, kStop = decltype(TwoWireWord::stop)::in_place,
              kRead = decltype(TwoWireWord::read)::in_place;
constexpr u32 address_byte(u32 address, bool reads) { return address << 1 | reads; }

using Commands = WordRegister<0x00>;
using Received = WordRegister<0x04>;  // a byte for each access

union Levels {
  static constexpr u64 offset = 0x08;
  u32 word = 0;
  Field32<0, 7> commands;  // not executed; left over when a transfer fails
  Field32<8, 15> received;
};

using Reserved = WordRegister<0x0C>;

union Enable {
  static constexpr u64 offset = 0x10;
  u32 word = 0;
  Bit32<31> on;
};

// What has happened, cleared by writing it back, except for what holds at the moment. The same bits choose what interrupts.
enum Event : u32 {
  kDataHeld = 1 << 3,   // holds: the line is low although the master has let go of it
  kClockHeld = 1 << 4,  // the same
  kClockTimeout = 1 << 6,
  kCommandsDone = 1 << 16,
  kByteReceived = 1 << 19,
  kThresholdReached = 1 << 20,  // of received bytes
  kNoAcknowledge = 1 << 21,
  kBusTimeout = 1 << 23,
  kJammed = 7 << 24,  // three ways to lose the bus
  kDone = 1 << 27,    // there was a stop
  kBusy = 1 << 28,    // holds: between start and stop
};
using Status = WordRegister<0x14>;
using InterruptMask = WordRegister<0x18>;

union Control {
  static constexpr u64 offset = 0x1C;
  u32 word = 0;
  Field32<0, 7> divider;
  Bit32<8> release_bus;  // this and the next two act once
  Bit32<9> reset_commands;
  Bit32<10> reset_received;
  Bit32<11> on;
};

constexpr u32 kTimingWords = 5;
using Timing = WordRegister<0x2C>;  // the first of them

}  // namespace command_bus
