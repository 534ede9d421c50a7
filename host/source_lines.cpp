/*
 * Translates code addresses into source lines. The constructor runs llvm-symbolizer once for the
 * addresses that the cache lacks and reads the output in the order in which it passed them; at()
 * then only looks up the results. The cache is kept for each thread and program, so later objects
 * for the same program find what earlier ones read.
 */
#include "host/source_lines.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <iterator>
#include <memory>

#include "host/image/symbols.h"
#include "host/text.h"

namespace host {
namespace {
// Removes the build folder from a path such as ".../build/./kernel/scheduler/lock.cpp:30".
std::string path_in_project(const std::string& location) {
  const auto start = location.rfind("/./");
  return start == std::string::npos ? location : location.substr(start + 3);
}

using LinesByAddress = std::map<u64, std::vector<std::string>>;
LinesByAddress& cached_lines(const std::string& program) {
  // Adding a program does not move the other elements of a std::map, so the references that
  // SourceLines objects hold stay valid until the thread ends.
  static thread_local std::map<std::string, LinesByAddress> known;
  return known[program];
}
}  // namespace

// For each address, the symbolizer prints pairs of lines (function and place), then an empty line.
SourceLines::SourceLines(const std::string& program, std::span<const u64> addresses)
    : lines_(cached_lines(program)) {
  std::vector<u64> unknown;
  std::ranges::copy_if(addresses, std::back_inserter(unknown),
                       [&](u64 each) { return !lines_.contains(each); });
  // Nothing is stored for a missing program, so a later object tries again.
  if (unknown.empty() || !std::filesystem::exists(program)) return;
  std::string command = "llvm-symbolizer --no-demangle --obj='" + program + '\'';
  for (const u64 address : unknown) command += print(" %#lx", address);
  const std::unique_ptr<std::FILE, decltype(&pclose)> output(popen((command + " 2>/dev/null").c_str(), "r"),
                                                             pclose);
  if (!output) return;
  const auto next_line = [&] {
    std::string line;
    for (int next; (next = std::fgetc(output.get())) != EOF && next != '\n';) line += static_cast<char>(next);
    return line;
  };
  for (const u64 address : unknown) {
    // Creates the entry even if no line is found, so that the address is not looked up again. An
    // address passed twice is also printed twice, and clear() keeps its lines from doubling.
    auto& lines = lines_[address];
    lines.clear();
    // The end of the output also reads as an empty line, so the loop ends if the output is cut
    // short.
    for (std::string function; !(function = next_line()).empty();) {
      std::string location = path_in_project(next_line());
      // Turns "lock.cpp:30:5" into "lock.cpp:30".
      location.resize(location.rfind(':'));  // remove the column
      if (!location.starts_with("??")) lines.push_back(demangle_symbol(function) + " at " + location);
    }
  }
}

std::span<const std::string> SourceLines::at(u64 address) const {
  const auto found = lines_.find(address);
  if (found == lines_.end()) return {};
  return found->second;
}

}  // namespace host
