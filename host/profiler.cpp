#include "host/profiler.h"

#include <algorithm>
#include <set>
#include <vector>

#include "host/text.h"

namespace host {

Profiler::Profiler(soc::Core& core, const Symbols& symbols) : core_(core), symbols_(symbols) {
  reset();
  take_sample();
}

void Profiler::reset() {
  counts_.clear();
  samples_ = 0;
  start_ = core_.now();
  busy_before_ = core_.busy();
}

void Profiler::take_sample() {
  // A prime number, so that samples do not coincide with periodic work.
  constexpr soc::Time kInterval = 9'973;
  core_.schedule_after(kInterval, [this] { take_sample(); });
  if (core_.next_activity_time() > core_.now()) return;  // the core is idle
  std::set<std::string> seen;
  for (const u64 address : core_.inspector.backtrace()) {
    const std::string place = symbols_.function_at(address), name = place.substr(0, place.rfind(" + "));
    SampleCounts& count = counts_[name];
    if (seen.empty()) ++count.running;
    if (seen.insert(name).second) ++count.active;
  }
  ++samples_;
}

std::string Profiler::table() const {
  constexpr std::size_t kLines = 30;
  std::vector<std::pair<std::string, SampleCounts>> sorted(counts_.begin(), counts_.end());
  std::ranges::sort(sorted, std::greater(),
                    [](const auto& entry) { return std::pair(entry.second.running, entry.second.active); });
  sorted.resize(std::min(sorted.size(), kLines));

  const auto percent = [](u64 part, u64 whole, int digits = 1) {
    return print("%.*f %%", digits, whole ? 100 * static_cast<double>(part) / static_cast<double>(whole) : 0);
  };
  TableRows rows{{"itself", "with others", "function"}};
  for (const auto& [name, count] : sorted)
    rows.push_back({percent(count.running, samples_), percent(count.active, samples_), name.substr(0, 90)});
  return "the core ran for " + percent(core_.busy() - busy_before_, core_.now() - start_, 3) +
         " of the time, mostly here:\n" + host::table(rows);
}

}  // namespace host
