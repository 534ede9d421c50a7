// Which lines of the sources addresses of an image come from. Another program reads the debug information for that, so
// ask for many at once. What it has told is remembered: tests stop an image hundreds of times, mostly at the same places.
#pragma once
#include <map>
#include <span>
#include <string>
#include <vector>

#include "common/types.h"

namespace host {

class SourceLines {
 public:
  SourceLines(const std::string& program, std::span<const u64> addresses);

  // "take at kernel/threads/lock.cpp:30": the innermost of functions that are inlined into each other first. Nothing: that
  // is not known.
  std::span<const std::string> at(u64 address) const;

 private:
  std::map<u64, std::vector<std::string>>& lines_;
};

}  // namespace host
