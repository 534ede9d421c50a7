#pragma once
#include <string>
#include <vector>

struct RunOptions {
  std::string image;
  unsigned seconds = 3;  // on the chip's clock
  bool retention = true;
  bool transcript = false, crash_log = false, reports = false;
};

// Throws std::invalid_argument with the usage.
RunOptions parse_options(const std::vector<std::string>& arguments);
