#include "tools/run_image/options.h"

#include <algorithm>
#include <charconv>
#include <iostream>
#include <stdexcept>

namespace {
constexpr struct {
  const char* name;
  bool RunOptions::*value;
  const char* meaning;
} kSwitches[] = {
    {"--no-retention", &RunOptions::no_retention, "the core loses its state whenever it waits"},
    {"--transcript", &RunOptions::transcript, "every word between image and host, with its digits"},
    {"--crash-log", &RunOptions::crash_log, "asks for a crash log at the end"},
    {"--reports", &RunOptions::reports, "shows the image's counters at the end"},
    {"--events", &RunOptions::events, "shows the debug events that the image has kept"},
    {"--profile", &RunOptions::profile, "shows in which functions the image spends its time"},
};

unsigned number(const std::string& text) {
  unsigned value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size())
    throw std::invalid_argument("--seconds needs a whole number");
  return value;
}
}  // namespace

void show_usage() {
  std::cout << "./run IMAGE [CHOICE...] [OPTIONS]\n"
               "  CHOICE          of what the image's machine leaves open, by name; a wrong one lists them\n"
               "  --seconds N     of the chip's time, 3 otherwise\n";
  for (const auto& [name, value, meaning] : kSwitches)
    std::cout << "  " << name << std::string(16 - std::string(name).size(), ' ') << meaning << '\n';
}

std::optional<RunOptions> parse_options(const std::vector<std::string>& arguments) {
  RunOptions options;
  for (auto argument = arguments.begin(); argument != arguments.end(); ++argument) {
    const auto found = std::ranges::find(kSwitches, *argument, [](auto& option) { return option.name; });
    if (found != std::end(kSwitches))
      options.*found->value = true;
    else if (*argument == "--help")
      return std::nullopt;
    else if (*argument == "--seconds")
      options.seconds = number(argument + 1 == arguments.end() ? "" : *++argument);
    else if (argument->starts_with('-'))
      throw std::invalid_argument("there is no option " + *argument + "; --help lists them");
    else if (options.image.empty())
      options.image = *argument;
    else
      options.choices.push_back(*argument);
  }
  if (options.image.empty()) throw std::invalid_argument("no image is named");
  return options;
}
