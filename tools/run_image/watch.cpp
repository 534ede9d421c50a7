#include "tools/run_image/watch.h"

#include "host/watch/watch.h"
#include "tools/run_image/run_observer.h"
#include "tools/run_image/watch_day.h"

namespace {
std::vector<host::Machine*> machines(host::Watch& watch) {
  std::vector<host::Machine*> machines{&watch.hub, watch.sensing.get(), watch.display.get()};
  std::erase(machines, nullptr);
  return machines;
}

std::string name_of(const host::Machine* machine) {
  return std::filesystem::path(machine->session.image.symbols.program).stem();
}
}  // namespace

void run_watch(const RunOptions& options) {
  const auto refuse = [](const std::string& option) {
    throw std::invalid_argument(option + " is only supported if a single image runs");
  };
  if (options.no_retention) refuse("--no-retention");
  if (!options.only.empty()) refuse("--only");
  if (!options.choices.empty()) refuse(options.choices.front());
  host::Watch watch(options.images);
  const auto all = machines(watch);
  for (const std::string& image : options.images)
    if (std::ranges::find(all, image, name_of) == all.end())
      throw std::invalid_argument(
          image + " cannot run beside the other images: a watch has hubfw, one sensing image and dispfw");
  std::deque<RunObserver> observers;
  for (host::Machine* const machine : all) observers.emplace_back(*machine, options, name_of(machine));
  run_with_observers(observers, [&] {
    watch.boot();
    watch.run_for(options.seconds * soc::kSecond);
    for (RunObserver& observer : observers) observer.prepare_for_scenes();
    watch.start_host_services();
    simulate_day_with_watch(watch);
  });
}
