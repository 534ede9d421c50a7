#include "tools/run_image/options.h"

#include <charconv>
#include <stdexcept>

namespace {
constexpr const char* kUsage =
    "run_image IMAGE [OPTIONS]\n"
    "  --seconds N     of the chip's time, 3 otherwise\n"
    "  --no-retention  the core loses its state whenever it waits\n"
    "  --transcript    every word between image and host, with its digits\n"
    "  --crash-log     asks for a crash log at the end\n"
    "  --reports       shows the image's counters at the end";

void require(bool condition) {
  if (!condition) throw std::invalid_argument(kUsage);
}

unsigned number(const std::string& text) {
  unsigned value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  require(error == std::errc() && end == text.data() + text.size());
  return value;
}
}  // namespace

RunOptions parse_options(const std::vector<std::string>& arguments) {
  RunOptions options;
  for (auto argument = arguments.begin(); argument != arguments.end(); ++argument) {
    if (*argument == "--seconds") {
      require(++argument != arguments.end());
      options.seconds = number(*argument);
    } else if (*argument == "--no-retention") {
      options.retention = false;
    } else if (*argument == "--transcript") {
      options.transcript = true;
    } else if (*argument == "--crash-log") {
      options.crash_log = true;
    } else if (*argument == "--reports") {
      options.reports = true;
    } else {
      require(!argument->starts_with('-') && options.image.empty());
      options.image = *argument;
    }
  }
  require(!options.image.empty());
  return options;
}
