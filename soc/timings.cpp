#include "soc/timings.h"

#include <algorithm>
#include <iomanip>
#include <numeric>
#include <sstream>

#include "chip/probe.h"

namespace soc {

namespace {
// Appends the characters to the text. Returns true at the end of the text, which is a zero byte.
bool append(std::string& text, u64 characters) {
  for (int i = 0; i < 8; ++i, characters >>= 8) {
    if (!(characters & 0xFF)) return true;
    text += static_cast<char>(characters);
  }
  return false;
}

std::string format_timing(const Timing& timing) {
  std::ostringstream line;
  line << "  " << std::left << std::setw(64) << timing.name << std::right;
  const auto [least, most] = std::ranges::minmax(timing.rounds);
  const double sum = std::accumulate(timing.rounds.begin(), timing.rounds.end(), 0.0);
  line << std::fixed << std::setprecision(1) << std::setw(8)
       << sum / static_cast<double>(timing.rounds.size()) << std::setw(8) << least << std::setw(8) << most
       << '\n';
  return line.str();
}
}  // namespace

std::vector<Timing> timings(const std::vector<FirmwareProbe::Word>& words) {
  std::vector<Timing> timings;
  bool name_is_complete = true;
  Time start = 0;
  for (const auto& word : words) {
    if (word.offset == chip::kStopwatchLabelRegister) {
      if (name_is_complete) timings.emplace_back();
      name_is_complete = append(timings.back().name, word.value);
    } else if (word.offset == chip::kStopwatchStartRegister) {
      start = word.busy;
    } else if (word.offset == chip::kStopwatchStopRegister && !timings.empty()) {
      timings.back().rounds.push_back(word.busy - start - 1);  // minus the stopwatch's own instruction
    }
  }
  return timings;
}

std::string to_text(const std::vector<Timing>& timings) {
  if (timings.empty()) return {};
  std::string text = "instructions" + std::string(54, ' ') + " average   least    most\n";
  for (const Timing& timing : timings)
    text += timing.rounds.empty() ? timing.name + '\n' : format_timing(timing);
  return text;
}

}  // namespace soc
