#include "tests/statuses.h"

#include <ostream>
#include <string_view>
#include <utility>

namespace {
// As the compiler writes it: "IoStatus::busy". A value without a name is "(IoStatus)3758097084".
template <IoStatus status>
std::string_view name() {
  const std::string_view function = __PRETTY_FUNCTION__, before = "status = ";
  const auto start = function.find(before) + before.size();
  return function.substr(start, function.find_first_of(";]", start) - start);
}

template <u32 first, u32... offsets>
std::string_view find(IoStatus status, std::integer_sequence<u32, offsets...>) {
  std::string_view found;
  ((status == IoStatus{first + offsets} && (found = name<IoStatus{first + offsets}>(), true)) || ...);
  return found;
}
}  // namespace

void PrintTo(IoStatus status, std::ostream* output) {
  constexpr u32 kFirstError = 0xE000'0200;
  std::string_view name = find<0>(status, std::integer_sequence<u32, 0>());
  if (name.empty()) name = find<kFirstError>(status, std::make_integer_sequence<u32, 0x100>());
  if (name.empty() || name.starts_with('(')) name = "IoStatus";
  *output << name << " (" << std::hex << std::showbase << static_cast<u32>(status) << std::dec << ')';
}
