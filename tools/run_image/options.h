#pragma once
#include <optional>
#include <string>
#include <vector>

struct RunOptions {
  std::string image;
  std::vector<std::string> choices;
  unsigned seconds = 3;  // on the chip's clock
  bool no_retention = false;
  bool transcript = false, crash_log = false, reports = false, events = false, profile = false;
};

void show_usage();

// Nothing if help is asked for. Throws std::invalid_argument with what is wrong.
std::optional<RunOptions> parse_options(const std::vector<std::string>& arguments);
