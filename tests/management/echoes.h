// A request of the host on endpoint 32: the image sends a value on endpoint 33, and answers on endpoint 32 with the
// status of that.
#pragma once
#include "common/fields.h"

union EchoRequest {
  u64 word = 0;
  Field64<0, 31> value;
  Bit64<32> waits;
};
