#pragma once
#include <string>
#include <vector>

struct RunOptions {
  std::vector<std::string> images;  // at least one; several run side by side
  std::vector<std::string> choices;
  std::string only;            // a scene
  std::string save_folder;     // empty: nothing is saved
  std::string crash_log_file;  // of a real chip; nothing is booted
  unsigned seconds = 3;        // on the chip's clock
  bool no_retention = false;
  bool transcript = false, crash_log = false, reports = false, events = false, profile = false;
};

// Throws std::invalid_argument with what is wrong. What they mean stands in usage.txt, which ./run shows.
RunOptions parse_options(const std::vector<std::string>& arguments);
