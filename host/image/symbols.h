// The names in an image: what lies at an address, and where a name lies.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "common/types.h"

namespace host {

// As it stands in the source, without parameters and template arguments.
std::string readable_name(const std::string& linked);

class Symbols {
 public:
  void add(std::string_view name, u64 address);
  void add_function(std::string_view name, u64 address);
  void add_code_end(u64 address);

  std::optional<u64> address(std::string_view name) const;  // of a name as the linker knows it
  std::string function_at(u64 address) const;               // readable: "Queue::push + 0x1c"

  std::string program;  // with debug information; empty: there is none

 private:
  std::map<std::string, u64, std::less<>> addresses_;
  std::map<u64, std::string> functions_;
};

}  // namespace host
