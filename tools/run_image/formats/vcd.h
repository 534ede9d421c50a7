// Records the levels of lines over time, in the format of logic analyser programs. Lines are added with their first
// change.
#pragma once
#include <filesystem>
#include <map>
#include <string>

#include "soc/core/time.h"

class ValueChangeDump {
 public:
  void set(const std::string& line, soc::Time time, bool level) { changes_.insert({time, {line, level}}); }
  void write(const std::filesystem::path& file) const;

 private:
  std::multimap<soc::Time, std::pair<std::string, bool>> changes_;
};
