#include "tools/run_image/watch.h"

#include "host/watch/watch.h"
#include "tools/run_image/watch_day.h"
#include "tools/run_image/witness.h"

namespace {
std::vector<host::Machine*> machines(host::Watch& watch) {
  std::vector<host::Machine*> machines{&watch.hub, watch.sensing.get(), watch.display.get()};
  std::erase(machines, nullptr);
  return machines;
}
}  // namespace

void run_watch(const RunOptions& options) {
  const auto refuse = [](const std::string& option) {
    throw std::invalid_argument(option + " is for an image alone");
  };
  if (options.no_retention) refuse("--no-retention");
  if (!options.only.empty()) refuse("--only");
  if (!options.choices.empty()) refuse(options.choices.front());
  host::Watch watch(options.images);
  std::deque<Witness> witnesses;
  for (host::Machine* const machine : machines(watch))
    witnesses.emplace_back(*machine, options,
                           std::filesystem::path(machine->session.image.symbols.program).stem());
  play_before(witnesses, [&] {
    watch.boot();
    watch.run_for(options.seconds * soc::kSecond);
    for (Witness& witness : witnesses) witness.begin_scenes();
    watch.use();
    show_watch_day(watch);
  });
}
