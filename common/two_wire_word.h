// Commands to the controllers of a two-wire bus. The command FIFO of a bus controller and the programs of a sequencer
// use the same format.
#pragma once
#include "common/fields.h"

union TwoWireWord {
  u32 word = 0;
  Field32<0, 7> byte;  // data, or the number of bytes to read
  Bit32<8> start;  // a start condition precedes the byte, which is an address; its lowest bit selects reading
  Bit32<9> stop;   // a stop condition follows
  Bit32<10> read;
};
