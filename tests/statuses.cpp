#include "tests/statuses.h"

#include <ostream>
#include <string_view>
#include <utility>

namespace {
// Returns the name of a status as the compiler prints it: "IoStatus::busy". A value without a name is printed as
// "(IoStatus)3758097084".
template <auto status>
std::string_view name() {
  const std::string_view function = __PRETTY_FUNCTION__, before = "status = ";
  const auto start = function.find(before) + before.size();
  return function.substr(start, function.find_first_of(";]", start) - start);
}

template <typename Status, u32 first, u32... offsets>
std::string_view find(Status status, std::integer_sequence<u32, offsets...>) {
  std::string_view found;
  ((status == Status{first + offsets} ? void(found = name<Status{first + offsets}>()) : void()), ...);
  return found;
}

// Prints the status with its name. A status is either 0 or one of the 256 values that start at one of the `firsts`, so
// the name is searched among these values.
template <u32... firsts, typename Status>
void print(std::string_view type, Status status, std::ostream& output) {
  std::string_view name = find<Status, 0>(status, std::integer_sequence<u32, 0>());
  ((name.empty() ? void(name = find<Status, firsts>(status, std::make_integer_sequence<u32, 0x100>()))
                 : void()),
   ...);
  if (name.empty() || name.starts_with('(')) name = type;
  output << name << " (" << std::hex << std::showbase << static_cast<u32>(status) << std::dec << ')';
}
}  // namespace

void PrintTo(IoStatus status, std::ostream* output) { print<0xE000'0200>("IoStatus", status, *output); }

void PrintTo(KSQ_status status, std::ostream* output) {
  print<0x2'0000, 0x8000'0000, 0x8002'0000>("KSQ_status", status, *output);
}
