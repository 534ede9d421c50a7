// Messages between the display coprocessor and the system management controller: a command and its reply, each in a
// word. Longer data is transferred in memory that the controller provides.
#pragma once
#include "common/fields.h"

enum SmcCommand : u32 {
  kSmcReadKey = 0x10,
  kSmcWriteKey = 0x11,
  kSmcSharedMemory = 0x17,  // the reply only contains an address
  kSmcWriteReadKey = 0x20,
};
constexpr std::size_t kSmcSharedMemorySize = 120;

union SmcWord {
  u64 word = 0;
  Field64<0, 7> command;  // in a reply: the result, 0 for success
  Field64<16, 23> length;
  Field64<24, 31> input_length;  // kSmcWriteReadKey: bytes to write; `length` is the number of bytes to read
  Field64<32, 63> key;           // in a reply: up to 4 bytes of data
};
