// Writes answers to property requests. If the answer does not fit, the functions return an error status.
#pragma once
#include <string_view>

#include "hub/framework/services/command.h"

template <typename T>
IoStatus HMX_reply(Writer& out, const T& value) {
  return out.write(value) ? IoStatus::ok : IoStatus::bad_argument;
}
inline IoStatus HMX_reply_u16(Writer& out, u16 value) { return HMX_reply(out, value); }
inline IoStatus HMX_reply_u32(Writer& out, u32 value) { return HMX_reply(out, value); }

// Writes a text, including the terminating zero.
inline IoStatus HMX_reply_string(Writer& out, const char* text) {
  if (!text) return IoStatus::unsupported;
  return out.write(text, std::string_view(text).size() + 1) ? IoStatus::ok : IoStatus::bad_argument;
}
