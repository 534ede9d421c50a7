// Text and numbers for the host, which puts them together: each item is a byte that tells its kind, then its bytes. What
// does not fit is left out.
#pragma once
#include <cstring>

#include "common/writer.h"

class TaggedWriter {
 public:
  explicit TaggedWriter(Writer& out) : out_(out) {}

  TaggedWriter& operator<<(u32 number) { return append(0, &number, sizeof number); }
  TaggedWriter& operator<<(const char* text) { return append(2, text, std::strlen(text) + 1); }
  TaggedWriter& end() { return append(3, nullptr, 0); }  // of a line

 private:
  TaggedWriter& append(u8 kind, const void* bytes, u64 size) {
    if (sizeof kind + size >= out_.left()) return *this;  // one byte always stays free
    out_.write(kind);
    if (size) out_.write(bytes, size);
    return *this;
  }

  Writer& out_;
};
