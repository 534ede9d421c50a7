// Registers of the two-wire master. It executes the words in its command FIFO, and stores received bytes in another
// FIFO.
#pragma once
#include "common/two_wire_word.h"

namespace command_bus {

// Fields of a command. The remaining bits are a byte to send, or the number of bytes to read.
constexpr u32 kStartBit = decltype(TwoWireWord::start)::in_place,
              kStopBit = decltype(TwoWireWord::stop)::in_place,
              kReadBit = decltype(TwoWireWord::read)::in_place;
constexpr u32 address_byte(u32 address, bool reads) { return address << 1 | reads; }

using Commands = WordRegister<0x00>;
using ReceivedByte = WordRegister<0x04>;  // each access returns one byte

union FifoLevels {
  static constexpr u64 offset = 0x08;
  u32 word = 0;
  Field32<0, 7> commands;  // commands not executed yet; some remain if a transfer fails
  Field32<8, 15> received;
};

using ReservedRegister = WordRegister<0x0C>;

union Enable {
  static constexpr u64 offset = 0x10;
  u32 word = 0;
  Bit32<31> on;
};

// Events. Writing them back clears them, except for those that show a current state. The same bits enable interrupts.
enum Event : u32 {
  kDataHeldLow = 1 << 3,   // state: the data line is low although the master has released it
  kClockHeldLow = 1 << 4,  // state: the clock line is low although the master has released it
  kClockTimeout = 1 << 6,
  kCommandsDone = 1 << 16,
  kByteReceived = 1 << 19,
  kThresholdReached = 1 << 20,  // enough bytes were received
  kNoAcknowledge = 1 << 21,
  kBusTimeout = 1 << 23,
  kBusErrors = 7 << 24,  // three kinds of bus errors
  kDone = 1 << 27,       // a stop condition was sent
  kBusy = 1 << 28,       // state: between start and stop condition
};
using Status = WordRegister<0x14>;
using InterruptMask = WordRegister<0x18>;

union Control {
  static constexpr u64 offset = 0x1C;
  u32 word = 0;
  Bit32<8> release_bus;  // the hardware clears this bit and the next two
  Bit32<9> reset_commands;
  Bit32<10> reset_received;
  Bit32<11> on;
};

constexpr u32 kTimingWordCount = 5;
using Timing = WordRegister<0x2C>;  // the first of kTimingWordCount registers

}  // namespace command_bus
