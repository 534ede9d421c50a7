// Message format to offer or request shared memory on endpoints 1, 2 and 4. Requests have address 0.
#pragma once
#include "common/fields.h"

enum BufferSizeUnit : u32 { kBufferSizeInPages = 1, kBufferSizeInMegabytes = 2 };

union BufferDescriptorWord {
  u64 word = 0;
  Field64<0, 43> address;  // physical
  Field64<44, 51> units;   // size, rounded up
  Bit64<52> in_pages;      // the units are 4 KB
  Bit64<53> in_megabytes;  // the units are 1 MB; if neither bit is set, the message contains no size
  Field64<52, 55> type;    // both bits as a BufferSizeUnit
};

struct SharedBuffer {
  u64 address = 0;
  u64 size = 0;
};

inline u64 encode_buffer(SharedBuffer buffer) {
  constexpr u64 kPage = 1 << 12, kMegabyte = 1 << 20;
  const u64 pages = (buffer.size + kPage - 1) / kPage;
  BufferDescriptorWord word;
  word.address = buffer.address;
  word.in_pages = pages * kPage < kMegabyte;
  word.in_megabytes = !word.in_pages;
  word.units = word.in_pages ? pages : (buffer.size + kMegabyte - 1) / kMegabyte;
  return word.word;
}

inline SharedBuffer decode_buffer(u64 message) {
  const BufferDescriptorWord word{message};
  const u64 sign_extended = static_cast<u64>(static_cast<s64>(message << 20) >> 20);  // from bit 43
  u64 unit = 0;
  if (word.in_pages)
    unit = 1 << 12;
  else if (word.in_megabytes)
    unit = 1 << 20;
  return {sign_extended, word.units * unit};
}
