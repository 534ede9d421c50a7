// A request of the host on endpoint 32. The image sends the requested value on endpoint 33, and then the status of this
// send operation on endpoint 32.
#pragma once
#include "common/fields.h"

union EchoRequest {
  u64 word = 0;
  Field64<0, 31> value;
  Bit64<32> waits;
};
