// Finds the source lines of code addresses. An external program reads the debug information, so pass many addresses at
// once. Results are cached, because tests stop an image hundreds of times, mostly at the same places.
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

  // Returns lines such as "take at kernel/scheduler/lock.cpp:30", the innermost inlined function first. Empty if the
  // lines are unknown.
  std::span<const std::string> at(u64 address) const;

 private:
  std::map<u64, std::vector<std::string>>& lines_;
};

}  // namespace host
