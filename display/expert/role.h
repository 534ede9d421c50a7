// What the host's loader tells the display image about its place: which display it drives, through which pipe and link.
#pragma once
#include "common/fields.h"

union DisplayRole {
  u32 word = 0;
  Field32<0, 7> index;  // of the display, from 1; 0: none
  Field32<8, 15> pipe;  // 0: the built-in display's
  Field32<16, 19> system;
  Field32<20, 23> location;  // 0: this coprocessor looks after its own power
  Field32<24, 25> link_type;
  Field32<20, 25> location_and_link;  // all clear: the built-in panel is there
  Bit32<28> port;
};
