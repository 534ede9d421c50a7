// Writes text and numbers in the form of items, which the host joins to a text. Each item is a byte with its kind,
// followed by its data. Items that do not fit are left out.
#pragma once
#include <cstring>

#include "common/writer.h"

class TaggedWriter {
 public:
  explicit TaggedWriter(Writer& out) : out_(out) {}

  TaggedWriter& append(u8 kind, const void* bytes, u64 size) {
    if (sizeof kind + size >= out_.remaining()) return *this;  // one byte always stays free
    out_.write(kind);
    if (size) out_.write(bytes, size);
    return *this;
  }

 private:
  Writer& out_;
};

// These functions append a number, a string, or the end of a line.
inline TaggedWriter& _hmx_tlv_append_u32(TaggedWriter& out, u32 number) {
  return out.append(0, &number, sizeof number);
}
inline TaggedWriter& _hmx_tlv_append_string(TaggedWriter& out, const char* text) {
  return out.append(2, text, std::strlen(text) + 1);
}
inline TaggedWriter& _hmx_tlv_append_end(TaggedWriter& out) { return out.append(3, nullptr, 0); }

inline TaggedWriter& operator<<(TaggedWriter& out, u32 number) { return _hmx_tlv_append_u32(out, number); }
inline TaggedWriter& operator<<(TaggedWriter& out, const char* text) {
  return _hmx_tlv_append_string(out, text);
}
