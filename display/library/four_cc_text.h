// Converts a four-character code such as 'BGRA' to text for log messages.
#pragma once
#include "common/types.h"

struct FourCcText {
  explicit constexpr FourCcText(u32 code)
      : text{char(code >> 24), char(code >> 16), char(code >> 8), char(code), 0} {}
  char text[5];
};
