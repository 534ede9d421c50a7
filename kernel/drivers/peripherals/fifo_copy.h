// Copies bytes through a FIFO's data window with the widest accesses that the memory's alignment allows. The FIFO
// transfers the bytes in the order of the accesses. Each access goes to the start of the window, except that 4-byte and
// 8-byte accesses are made in pairs, of which the second goes directly behind the first.
#pragma once
#include "kernel/devices/registers.h"

namespace fifo {
template <typename Word>
Word load(const u8* from) {
  Word word;
  __builtin_memcpy(&word, from, sizeof word);
  return word;
}
template <typename Word>
void store(u8* to, Word word) {
  __builtin_memcpy(to, &word, sizeof word);
}

inline void write(u64 window, const u8* from, u32 size) {
  if (size >= 4)
    for (; reinterpret_cast<u64>(from) % 4; --size) write_register8(window, *from++);
#pragma GCC unroll 4
  for (const u8* const end = from + size / 16 * 16; from != end; from += 16) {
    const u64 first = load<u64>(from);
    const u64 second = load<u64>(from + 8);
    write_register64(window, first);
    write_register64(window + 8, second);
  }
  if (size & 8) {
    write_register32(window, load<u32>(from));
    write_register32(window + 4, load<u32>(from + 4));
    from += 8;
  }
  if (size & 4) {
    write_register32(window, load<u32>(from));
    from += 4;
  }
  if (size & 2) {
    write_register16(window, load<u16>(from));
    from += 2;
  }
  if (size & 1) write_register8(window, *from);
}

inline void read(u64 window, u8* to, u32 size) {
  if (size >= 4)
    for (; reinterpret_cast<u64>(to) % 4; --size) *to++ = read_register8(window);
#pragma GCC unroll 4
  for (const u8* const end = to + size / 16 * 16; to != end; to += 16) {
    const u64 first = read_register64(window);
    const u64 second = read_register64(window + 8);
    store(to, first);
    store(to + 8, second);
  }
  if (size & 8) {
    store(to, read_register32(window));
    store(to + 4, read_register32(window + 4));
    to += 8;
  }
  if (size & 4) {
    store(to, read_register32(window));
    to += 4;
  }
  if (size & 2) {
    store(to, read_register16(window));
    to += 2;
  }
  if (size & 1) *to = read_register8(window);
}
}  // namespace fifo
