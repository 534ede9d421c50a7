// The services that the image has, what the one for the image itself answers, and a report that comes by itself.
#include <iostream>

#include "host/hub/machine.h"
#include "host/text.h"
#include "tools/run_image/demonstration.h"

namespace {
using host::print;

constexpr u32 kEcho = 0, kWakeHostLater = 33, kVersion = 20;

const Demonstration demonstration("hubfw", [](host::Machine& any) {
  auto& machine = dynamic_cast<host::HubMachine&>(any);
  auto& driver = machine.driver;
  std::cout << print("%u endpoints are open; these services are there:\n", driver.open_links());
  for (const auto& [place, service] : driver.services())
    std::cout << print("  %-20s endpoint %u, connection %#x\n", service.name.c_str(), place.first,
                       place.second);

  auto& application = driver.service("HMXApp");
  std::cout << "HMXApp says it is " << host::text_of(application.get(kVersion).data) << '\n';

  const soc::Core& core = machine.chip.core;
  const soc::Time asked = core.now(), busy = core.busy();
  const auto echo = application.command(kEcho, std::as_bytes(std::span("hello")));
  std::cout << print("it answers \"%s\" after %s s and %lu instructions\n", host::text_of(echo.data).c_str(),
                     host::seconds(core.now() - asked).c_str(), core.busy() - busy);

  const u32 seconds = 1;
  application.command(kWakeHostLater, bytes_of(seconds));
  machine.session.run_until([&] { return !application.reports.empty(); }, 2 * soc::kSecond);
  const auto& report = application.reports.at(0);
  std::cout << print("a second later it reports \"%s\"\n",
                     host::text_of(std::span(report.data).subspan(1)).c_str());
});
}  // namespace
