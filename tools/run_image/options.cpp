#include "tools/run_image/options.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <iostream>
#include <stdexcept>

#include "host/image/image.h"

namespace {
constexpr struct {
  const char* name;
  bool RunOptions::*value;
} kSwitches[] = {
    {"--no-retention", &RunOptions::no_retention},
    {"--transcript", &RunOptions::transcript},
    {"--crash-log", &RunOptions::crash_log},
    {"--reports", &RunOptions::reports},
    {"--events", &RunOptions::events},
    {"--profile", &RunOptions::profile},
};

unsigned number(const std::string& text) {
  unsigned value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size())
    throw std::invalid_argument("--seconds needs a whole number, not " + text);
  return value;
}
}  // namespace

RunOptions parse_options(const std::vector<std::string>& arguments) {
  RunOptions options;
  for (auto argument = arguments.begin(); argument != arguments.end(); ++argument) {
    const auto value = [&] {
      if (argument + 1 == arguments.end())
        throw std::invalid_argument(*argument + " needs a value; ./run --help describes it");
      return *++argument;
    };
    const auto found = std::ranges::find(kSwitches, *argument, [](auto& option) { return option.name; });
    if (found != std::end(kSwitches))
      options.*found->value = true;
    else if (*argument == "--seconds")
      options.seconds = number(value());
    else if (*argument == "--only")
      options.only = value();
    else if (*argument == "--save")
      options.save_folder = value();
    else if (*argument == "--read-crash-log")
      options.crash_log_file = value();
    else if (argument->starts_with('-'))
      throw std::invalid_argument("there is no option " + *argument + "; ./run --help lists the options");
    else if (options.images.empty() || std::filesystem::exists(host::image_path(*argument)))
      options.images.push_back(*argument);
    else
      options.choices.push_back(*argument);
  }
  if (options.images.empty()) throw std::invalid_argument("no image is given; ./run lists the images");
  return options;
}
