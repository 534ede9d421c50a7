#include "host/image/symbols.h"

#include <cxxabi.h>

#include <cstdlib>
#include <memory>
#include <sstream>

namespace host {
namespace {
std::string readable(const std::string& name) {
  const std::unique_ptr<char, decltype(&std::free)> text(
      abi::__cxa_demangle(name.c_str(), nullptr, nullptr, nullptr), std::free);
  return text ? text.get() : name;
}
}  // namespace

std::optional<u64> Symbols::address(std::string_view name) const {
  const auto found = addresses_.find(name);
  if (found == addresses_.end()) return std::nullopt;
  return found->second;
}

std::string Symbols::function_at(u64 address) const {
  std::ostringstream text;
  text << std::hex << std::showbase;
  const auto next = functions_.upper_bound(address);
  if (next == functions_.begin() || std::prev(next)->second.empty()) {
    text << address;
  } else {
    const auto& [start, name] = *std::prev(next);
    text << readable(name);
    if (address != start) text << " + " << address - start;
  }
  return text.str();
}

}  // namespace host
