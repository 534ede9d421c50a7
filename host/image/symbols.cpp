#include "host/image/symbols.h"

#include <cxxabi.h>

#include <cstdlib>
#include <memory>
#include <sstream>

namespace host {

std::string demangle_symbol(const std::string& name) {
  const std::unique_ptr<char, decltype(&std::free)> text(
      abi::__cxa_demangle(name.c_str(), nullptr, nullptr, nullptr), std::free);
  if (!text) return name;
  constexpr std::string_view kUnnamed = "(anonymous namespace)::";
  std::string result;
  int depth = 0;
  for (std::string_view left = text.get(); !left.empty(); left.remove_prefix(1)) {
    while (left.starts_with(kUnnamed)) left.remove_prefix(kUnnamed.size());
    const char character = left[0];
    if (character == '(' || character == '<') ++depth;
    if (!depth) result += character;
    if (depth && (character == ')' || character == '>')) --depth;
  }
  return result;
}

void Symbols::add(std::string_view name, u64 address) { addresses_.emplace(name, address); }
void Symbols::add_function(std::string_view name, u64 address) { functions_.try_emplace(address, name); }
void Symbols::add_code_end(u64 address) { functions_.try_emplace(address); }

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
    text << demangle_symbol(name);
    if (address != start) text << " + " << address - start;
  }
  return text.str();
}

}  // namespace host
