// The always-on image and the coprocessors next to it, which are played here.
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "tests/hub/display.h"

namespace {
struct Peers : testing::Test {
  host::HubMachine machine{"tests/hub/display"};
  host::Session& session = machine.session;
};

// They come whenever they like, and find their rings in one region.
TEST_F(Peers, TheSensingCoprocessorOpensItsLinks) {
  session.boot();
  host::Mailbox sensing(machine.chip.core, machine.chip.link(1).peer);
  std::deque<host::LinkEndpoint> links;
  for (const u32 number : {32, 33, 34})
    links.emplace_back(session, sensing, number, LinkManner{LinkOpening::goes, LinkFlow::always});
  for (host::LinkEndpoint& link : links) {
    link.begin();
    link.client_is_ready();
  }
  EXPECT_TRUE(session.run_until([&] {
    return std::ranges::all_of(links, [](auto& link) { return link.state() == LinkConversation::started; });
  }));
}

// The display's coprocessor sleeps: it is woken before anything is said to it, and gets what waited together.
TEST_F(Peers, TheDisplayGetsReportsThroughItsSession) {
  host::Mailbox display(machine.chip.core, machine.chip.link(3).peer);
  const host::Buffer memory = session.memory.allocate(kDisplayMemory);
  host::LinkEndpoint link(session, display, 32, {LinkOpening::is_greeted, LinkFlow::on_request});
  std::vector<u32> received;
  link.on_record = [&](const RingRecord& record) {
    PacketReader packets(record.payload);
    while (const auto packet = packets.next()) received.push_back(Reader(packet->payload).read<u32>());
  };
  session.boot();
  host::HubService& control = machine.driver.service("pyx-control");
  EXPECT_EQ(control.set(kUseMemory, memory.address), IoStatus::ok);
  ASSERT_TRUE(session.run_until([&] { return link.state() == LinkConversation::started; }));
  for (u32 i = 0; i < 100; ++i) EXPECT_EQ(control.command(kTellDisplay, bytes_of(i)).status, IoStatus::ok);
  session.run_for(10 * soc::kMillisecond);
  ASSERT_EQ(received.size(), 100u);
  for (u32 i = 0; i < received.size(); ++i) EXPECT_EQ(received[i], i);
}
}  // namespace
