// The loader's description of this display: its number, its pipe and its link.
#pragma once
#include "common/fields.h"

union DisplayRole {
  u32 word = 0;
  Field32<0, 7> index;  // number of the display, from 1; 0: it has no number
  Field32<8, 15> pipe;  // 0: the pipe of the built-in display
  Field32<16, 19> system;
  // The loader's number for the place of the display. The coprocessor manages its own power only if this is 0.
  Field32<20, 23> location;
  Field32<24, 25> link_type;
  Field32<20, 25> location_and_link;  // 0: this display is the built-in panel
  Bit32<28> port;
};
