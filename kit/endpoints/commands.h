// The commands that every session of the display image answers. Names are texts that need no terminator.
#pragma once
#include "common/types.h"

enum SessionCommand : u16 {
  kGetNumbered = 2,  // data, by a number of 32 bits
  kSetNumbered = 3,
  kGetProperty = 64,        // bytes, a text or a number
  kSetProperty = 65,        // the name's length, the name, bytes
  kGetPropertyObject = 66,  // whatever it is, see kit/formats/property_format.h
  kSetPropertyObject = 67,  // the name's length, the name, the object
};
