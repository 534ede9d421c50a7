// run_image IMAGE: boots an image on the simulated chip and shows what it says to its host.
#include <exception>
#include <iomanip>
#include <iostream>

#include "host/image_path.h"
#include "host/loader.h"
#include "soc/chip.h"

int main(int count, char** arguments) try {
  if (count != 2) throw std::runtime_error("usage: run_image IMAGE");
  soc::Chip chip;
  host::load(host::Image(host::image_path(arguments[1])), chip.core, soc::map::kRam);
  chip.host.on_message([&] {
    while (const auto message = chip.host.receive())
      std::cout << std::dec << chip.core.now() << " ns: endpoint " << message->endpoint << std::hex
                << std::showbase << " " << message->payload << '\n';
  });
  chip.start(soc::map::kRam);
  chip.core.run_until(soc::kSecond);
} catch (const std::exception& problem) {
  std::cerr << "run_image: " << problem.what() << '\n';
  return 1;
}
