// Formats numbers for messages.
#pragma once
#include <charconv>
#include <string>

#include "common/types.h"

namespace soc {

inline std::string hex(u64 value) {
  char digits[16];
  return "0x" + std::string(digits, std::to_chars(digits, digits + sizeof digits, value, 16).ptr);
}

}  // namespace soc
