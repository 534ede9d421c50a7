// What the host asks of tests/management/echoes on endpoint 32: to send a value on endpoint 33. The answer, also on
// endpoint 32, is the status of that.
#pragma once
#include "common/fields.h"

union EchoRequest {
  u64 word = 0;
  Field64<0, 31> value;
  Bit64<32> waits;
};
