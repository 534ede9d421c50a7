// Registers of the UART.
#pragma once
#include "common/fields.h"

namespace uart {

union Enable {
  static constexpr u64 offset = 0x00;
  u32 word = 0;
  Bit32<0> receiver;
  Bit32<1> transmitter;
};

union Control {
  static constexpr u64 offset = 0x04;
  u32 word = 0;
  Bit32<0> receive_requests;  // lets the DMA shim transfer the data
  Bit32<1> transmit_requests;
  Field32<2, 3> mode;
  Bit32<7> receive_timeout_interrupt;  // the line was silent after some bytes
  Bit32<9> receive_interrupt;
  Bit32<10> option;
  Bit32<11> line_status_interrupt;
  Bit32<13> transmit_interrupt;
};

union FifoControl {
  static constexpr u64 offset = 0x08;
  u32 word = 0;
  Bit32<0> enabled;
  Bit32<1> reset_receiver;  // the hardware clears both reset bits
  Bit32<2> reset_transmitter;
  Field32<6, 7> transmit_level;  // remaining bytes at which the transmit interrupt occurs, in units of four
};
constexpr u32 kFifoSize = 16;

union ModemControl {
  static constexpr u64 offset = 0x0C;
  u32 word = 0;
  Bit32<0> request_to_send;
  Bit32<4> automatic;
};

// The first three bits show the current state. The others are events, which are cleared by writing them back.
union Events {
  static constexpr u64 offset = 0x10;
  u32 word = 0;
  Bit32<0> has_data;
  Bit32<1> can_transmit;  // there is room for a byte
  Bit32<2> is_idle;       // all bytes are sent
  Bit32<3> received;
  Bit32<4> transmitted;
  Bit32<5> modem;
  Bit32<6> line_status;
};

// Error bits. Reading the register clears them.
enum LineStatus : u32 { kOverrunError = 1, kParityError = 2, kFramingError = 4, kBreak = 8 };
using LineErrors = WordRegister<0x14>;

union FifoStatus {
  static constexpr u64 offset = 0x18;
  u32 word = 0;
  Bit32<1> can_transmit;
  Bit32<9> is_full;  // the transmit FIFO is full
};

using TransmitData = WordRegister<0x20>;
using ReceiveData = WordRegister<0x24>;

union BaudRate {
  static constexpr u64 offset = 0x28;
  u32 word = 0;
  Field32<0, 15> divider;        // the divider minus one
  Field32<16, 20> oversampling;  // 16 minus the number of samples per bit
};
using FirstBaudRateAdjustment = WordRegister<0x34>;
using SecondBaudRateAdjustment = WordRegister<0x38>;

}  // namespace uart
