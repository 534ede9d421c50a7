// What the display coprocessor and the system management controller say to each other: a command and its reply, each a
// word, one pair after the other. Longer data lies in memory that the controller lends.
#pragma once
#include "common/fields.h"

enum SmcCommand : u32 {
  kSmcReadKey = 0x10,
  kSmcWriteKey = 0x11,
  kSmcSharedMemory = 0x17,  // its reply is an address, nothing else
  kSmcWriteReadKey = 0x20,
};
constexpr std::size_t kSmcSharedSize = 120;

union SmcWord {
  u64 word = 0;
  Field64<0, 7> command;  // of a reply the result, 0 if all went well
  Field64<16, 23> length;
  Field64<24, 31> input_length;  // of a command that writes and reads
  Field64<32, 63> key;           // of a reply up to 4 bytes of data
};
