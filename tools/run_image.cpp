// run_image IMAGE... [OPTIONS]: boots an image on the simulated chip, and shows its log and its communication with the
// host. If several images are named, they run at the same time. Returns 0 if the images have finished their start and
// are still running at the end.
#include <cstdio>
#include <fstream>
#include <iostream>
#include <iterator>

#include "host/machines.h"
#include "tools/run_image/demonstration.h"
#include "tools/run_image/options.h"
#include "tools/run_image/run_observer.h"
#include "tools/run_image/watch.h"

namespace {
// Prints a crash log that the host's driver has saved from the image's memory.
void read_crash_log(const RunOptions& options) {
  std::ifstream file(options.crash_log_file, std::ios::binary);
  const std::string bytes{std::istreambuf_iterator<char>(file), {}};
  if (!file) throw std::runtime_error("cannot read " + options.crash_log_file);
  const auto log = host::read_crash_log(std::as_bytes(std::span(bytes)));
  if (!log) throw std::runtime_error(options.crash_log_file + " does not contain a crash log");
  const host::Image image(options.images.front());
  if (log->uuid != image.uuid)
    std::cout << "this crash log is from another image or another build: names and lines may be wrong\n";
  std::cout << to_text(*log, image.symbols);
}

void run(const RunOptions& options) {
  const std::string& image = options.images.front();
  const auto scenes = Demonstration::find(image, options.only);
  const auto machine =
      host::make_machine(image, {.retention = !options.no_retention, .choices = options.choices});
  host::Session& session = machine->session;
  std::deque<RunObserver> observers;
  RunObserver& observer = observers.emplace_back(*machine, options);
  run_with_observers(observers, [&] {
    session.start();
    session.run_for(options.seconds * soc::kSecond);
    if (!responds_to_echo(session))
      throw std::runtime_error("the image no longer answers its host\n" +
                               machine->chip.core.inspector.describe());
    if (!session.is_up())
      throw std::runtime_error(
          "the image has not finished its start after " + std::to_string(options.seconds) +
          " s; --crash-log prints what its threads wait for\n" + machine->chip.core.inspector.describe());
    std::cout << "the image is alive; it has run " << machine->chip.core.busy() << " instructions\n";
    if (scenes.empty()) return;
    std::cout << "\nwhat it does:\n";
    observer.prepare_for_scenes();
    for (const Scene& scene : scenes) scene.play(*machine);
  });
}
}  // namespace

int main(int count, char** arguments) try {
  // Line buffered, so that a pipe receives every line at once, including the last one before Ctrl-C.
  std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
  const auto options = parse_options({arguments + 1, arguments + count});
  if (!options.crash_log_file.empty())
    read_crash_log(options);
  else if (options.images.size() > 1)
    run_watch(options);
  else
    run(options);
  return 0;
} catch (const std::exception& problem) {
  std::cout << std::flush;
  std::cerr << problem.what() << '\n';
  return 1;
}
