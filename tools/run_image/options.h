#pragma once
#include <string>
#include <vector>

struct RunOptions {
  std::vector<std::string> images;  // at least one; several images run side by side
  std::vector<std::string> choices;
  std::string only;            // name of the only scene of the demonstration to show; empty: all scenes
  std::string save_folder;     // empty: files are not saved
  std::string crash_log_file;  // from a real chip; if set, no image is booted
  unsigned seconds = 3;        // simulated time
  bool no_retention = false;
  bool transcript = false, crash_log = false, reports = false, events = false, profile = false;
};

// Throws std::invalid_argument with a description of the error. usage.txt, which ./run prints, explains the options.
RunOptions parse_options(const std::vector<std::string>& arguments);
