#include "tools/run_image/formats/vcd.h"

#include <fstream>

#include "host/text.h"

void ValueChangeDump::write(const std::filesystem::path& file) const {
  std::map<std::string, std::string> marks;  // short identifiers of the signals in the file
  for (const auto& [time, change] : changes_)
    marks.try_emplace(change.first, host::print("s%zu", marks.size()));
  std::ofstream output(file);
  output << "$timescale 1ns $end\n";
  for (const auto& [line, mark] : marks) output << "$var wire 1 " << mark << ' ' << line << " $end\n";
  output << "$enddefinitions $end\n";
  for (const auto& [time, change] : changes_)
    output << '#' << time << '\n' << change.second << marks.at(change.first) << '\n';
}
