// What masters of a two-wire bus are told, word by word: the command FIFO of a bus controller and the program of a
// sequencer have the same format.
#pragma once
#include "common/fields.h"

union TwoWireWord {
  u32 word = 0;
  Field32<0, 7> byte;  // or how many to read
  Bit32<8>
      start;  // a start condition comes before the byte, which is an address; its lowest bit means reading
  Bit32<9> stop;  // behind it
  Bit32<10> read;
};
