// The symbols of an image: finds addresses by name and functions by address.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "common/types.h"

namespace host {

// Demangles a name and removes its parameters and template arguments.
std::string demangle_symbol(const std::string& linked);

class Symbols {
 public:
  void add(std::string_view name, u64 address);
  void add_function(std::string_view name, u64 address);
  void add_code_end(u64 address);

  std::optional<u64> address(std::string_view name) const;  // expects a mangled name
  std::string function_at(u64 address) const;               // for example "Queue::push + 0x1c"

  std::string program;  // path of the file with debug information, or empty

 private:
  std::map<std::string, u64, std::less<>> addresses_;
  std::map<u64, std::string> functions_;
};

}  // namespace host
