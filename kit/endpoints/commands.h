// Commands that each session of the display image supports; "ltqroot-service" supports only the last two. Names are
// texts without a terminating zero.
#pragma once
#include "common/types.h"

enum SessionCommand : u16 {
  kGetNumberedProperty = 2,  // data with a 32-bit number as key
  kSetNumberedProperty = 3,
  kGetNamedProperty = 64,   // the answer is the value: data, a text or a number
  kSetNamedProperty = 65,   // length of the name, the name, and the data
  kGetPropertyObject = 66,  // any object, see kit/objects/property_format.h
  kSetPropertyObject = 67,  // length of the name, the name, and the object
};
