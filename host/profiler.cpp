#include "host/profiler.h"

#include <algorithm>
#include <set>
#include <vector>

#include "host/text.h"

namespace host {

Profiler::Profiler(soc::Core& core, const Symbols& symbols)
    : core_(core), symbols_(symbols), start_(core.now()), busy_before_(core.busy()) {
  look();
}

void Profiler::look() {
  constexpr soc::Time kInterval = 9'973;  // in step with nothing
  core_.after(kInterval, [this] { look(); });
  if (core_.next_activity() > core_.now()) return;  // it sleeps
  std::set<std::string> seen;
  for (const u64 address : core_.inspector.call_chain()) {
    const std::string place = symbols_.function_at(address), name = place.substr(0, place.rfind(" + "));
    Count& count = counts_[name];
    if (seen.empty()) ++count.running;
    if (seen.insert(name).second) ++count.active;
  }
  ++looks_;
}

std::string Profiler::table() const {
  constexpr std::size_t kLines = 30;
  std::vector<std::pair<std::string, Count>> sorted(counts_.begin(), counts_.end());
  std::ranges::sort(sorted, std::greater(),
                    [](const auto& entry) { return std::pair(entry.second.running, entry.second.active); });
  sorted.resize(std::min(sorted.size(), kLines));

  const auto percent = [](double part, double whole) {
    return print("%.1f %%", whole ? 100 * part / whole : 0);
  };
  Rows rows{{"itself", "with others", "function"}};
  for (const auto& [name, count] : sorted)
    rows.push_back({percent(count.running, looks_), percent(count.active, looks_), name.substr(0, 90)});
  return print("the core ran for %.3f %% of the time, mostly here:\n",
               100.0 * static_cast<double>(core_.busy() - busy_before_) /
                   static_cast<double>(core_.now() - start_)) +
         host::table(rows);
}

}  // namespace host
