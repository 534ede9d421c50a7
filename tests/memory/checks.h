// Checks that the test hears of when they fail.
#pragma once
#include <source_location>

#include "tests/memory/words.h"
#include "tests/probe.h"

inline void check(bool holds, std::source_location where = std::source_location::current()) {
  if (!holds) report(kFailed, where.line());
}

// What the compiler shall not draw conclusions from.
template <typename Value>
Value unknown(Value value) {
  asm volatile("" : "+r"(value)::"memory");
  return value;
}
