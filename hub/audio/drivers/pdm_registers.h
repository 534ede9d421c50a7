// Registers of the PDM interface and its decimator.
#pragma once
#include "common/fields.h"

namespace pdm {
union FifoShift {
  static constexpr u32 offset = 0x08;
  u32 word = 0;
  Field32<8, 12> receive;
};
union FifoControl {
  static constexpr u32 offset = 0x0C;
  u32 word = 0;
  Bit32<1> flush;  // `flush` and the following bit clear themselves
};
union Configuration {
  static constexpr u32 offset = 0x10;
  u32 word = 0;
  Bit32<0> start;
  Bit32<1> stop;
  Bit32<3> by_software;
  Field32<4, 19> channels;
};
union Capabilities {
  static constexpr u32 offset = 0x14;
  u32 word = 0;
  Field32<16, 23> channels;
};
union Status {
  static constexpr u32 offset = 0x18;
  u32 word = 0;
  Bit32<28> running;
};
union InterruptMask {
  static constexpr u32 offset = 0x20;
  u32 word = 0;
  Bit32<3> high_water;
  Bit32<4> overflow;
  Bit32<5> underflow;
};
union Reset {
  static constexpr u32 offset = 0x24;
  u32 word = 0;
  Bit32<0> reset;
};
union ReceiveConfiguration {
  static constexpr u32 offset = 0x80;
  u32 word = 0;
  Bit32<1> restarts;
  Bit32<5> dma;
};
union ReceiveFifoLevels {
  static constexpr u32 offset = 0x84;
  u32 word = 0;
  Field32<0, 8> low;
  Field32<16, 24> high;
};
}  // namespace pdm

namespace decimator {
union StageLengths {
  static constexpr u32 offset = 0x00;
  u32 word = 0;
  Field32<0, 6> first;
  Field32<8, 14> second;
  Field32<16, 22> third;
};
union ClearStatus {
  static constexpr u32 offset = 0x04;
  u32 word = 0;
};
union Input {
  static constexpr u32 offset = 0x08;
  u32 word = 0;
  Bit32<0> has_negative_polarity;
  Bit32<4> phase;
};
union ClockGating {
  static constexpr u32 offset = 0x10;
  static constexpr u32 kAllBits = 0x1111;
  u32 word = 0;
};
union Rate {
  static constexpr u32 offset = 0x14;
  u32 word = 0;
  Field32<0, 9> total_minus_1;
  Field32<10, 15> first;
  Field32<16, 21> second;
  Field32<22, 27> third;
};
constexpr u32 kCoefficientsOffset = 0x800;
}  // namespace decimator
