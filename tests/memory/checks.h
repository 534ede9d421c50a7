// Reports failed checks to the test.
#pragma once
#include <source_location>

#include "tests/memory/words.h"
#include "tests/probe.h"

inline void check(bool holds, std::source_location where = std::source_location::current()) {
  if (!holds) report(kFailed, where.line());
}

// Hides a value from the optimizer.
template <typename Value>
Value unknown(Value value) {
  asm volatile("" : "+r"(value)::"memory");
  return value;
}
