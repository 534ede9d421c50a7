// needs: images/dispfw images/tests/hub/links/display
// The display image and the image of the always-on processor run on two simulated chips and start the link between
// them.
#include <gtest/gtest.h>

#include "host/co_simulation.h"
#include "host/display/machine.h"
#include "host/hub/machine.h"
#include "kit/system/commands.h"
#include "tests/hub/links/display.h"

namespace {
TEST(Coprocessors, ExchangePacketsOverTheirLink) {
  host::DisplayMachine display;
  host::HubMachine hub("tests/hub/links/display");
  host::CoSimulation simulation{display.session, hub.session};
  simulation.to(hub.session).connect(display.chip.link(3).peer, hub.chip.link(3).peer);
  const host::Buffer memory = display.session.memory.allocate(kDisplayMemory);
  simulation.to(hub.session).share_memory(memory.address, kDisplayMemory);
  display.session.image.patches().set('bevA', memory.address);
  display.session.image.patches().set('bevS', kDisplayMemory);
  hub.session.start();
  display.session.boot();
  ASSERT_TRUE(simulation.run_until([&] { return hub.session.is_up(); }));
  host::HubService& control = hub.driver.service("pyx-control");
  EXPECT_EQ(control.set(kUseMemory, memory.address), IoStatus::ok);
  simulation.run_for(100 * soc::kMillisecond);
  for (u32 i = 0; i < 3; ++i) EXPECT_EQ(control.command(kSendToDisplay, bytes_of(i)).status, IoStatus::ok);
  simulation.run_for(100 * soc::kMillisecond);

  // The display image has no session for the service of the always-on processor, so it logs the service's reports as
  // unexpected.
  const auto is_unexpected = [](const host::LogLine& line) {
    return line.text.find("no wrapper for packet") != line.text.npos;
  };
  EXPECT_EQ(std::ranges::count_if(display.session.syslog.lines, is_unexpected), 3);

  // The always-on processor has offered the session `alsxtalk`, which removes the display's own light from the values
  // of the light sensor.
  display.system.connect();
  EXPECT_NE(to_text(display.system["system"].get_object(kGetServices)).find("name: alsxtalk"),
            std::string::npos);
}
}  // namespace
