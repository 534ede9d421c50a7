// needs: images/dispfw
// The always-on processor offers a session, and hears what the host has for it.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/display/machine.h"

namespace {
constexpr u32 kMemory = 0x8000, kSession = 5;

// Lays out the rings in the memory that the loader has set apart.
struct AlwaysOnProcessor {
  explicit AlwaysOnProcessor(host::DisplayMachine& display)
      : memory(display.session.memory.allocate(kMemory)),
        mailbox(display.chip.core, display.chip.link(soc::map::kAlwaysOnLink.index).peer),
        link(display.session, mailbox, 32, {.rings = {.reads = kMemory / 2, .writes = kMemory / 2}},
             {.tag = kDisplayTag}, {memory.address, memory.bytes.first(kMemory)}) {
    display.session.image.patches().set('bevA', memory.address);
    display.session.image.patches().set('bevS', kMemory);
    link.on_record = [this](const RingRecord& record) {
      for (PacketReader packets(record.payload); const auto packet = packets.next();) {
        if (packet->category == PacketCategory::command) {
          commands.push_back(packet->type);
          const u32 ok = 0;
          send({.category = PacketCategory::response, .type = packet->type, .sequence = packet->sequence},
               bytes_of(ok));
        }
      }
    };
  }

  void send(const Packet& packet, std::span<const std::byte> payload, u32 session = kSession) {
    const PacketHeaders headers(packet, payload.size(), 1, 0, PacketVersion::hub);
    const std::array parts{headers.bytes(), payload};
    EXPECT_EQ(link.send(parts, session), RingAnswer::written);
  }
  void offer(std::string_view name, u32 session) {
    std::array<std::byte, 44> payload{};
    std::ranges::copy(host::display_bytes(name), payload.begin());
    send({.category = PacketCategory::report, .type = 0xC0}, payload, session);
  }

  const host::Buffer memory;
  host::Mailbox mailbox;
  host::LinkEndpoint link;
  std::vector<u16> commands;
};

TEST(AlwaysOnProcessor, HearsTheHostsCommands) {
  host::DisplayMachine display;
  AlwaysOnProcessor peer(display);
  display.session.boot();
  display.session.run_for(soc::kMillisecond);
  for (int start = 0; start < 3; ++start) {  // it may start anew at any time
    peer.link.begin();
    ASSERT_TRUE(display.session.run_until([&] { return peer.link.state() == LinkConversation::started; }));
    peer.offer("pyx-control", kSession);
    peer.offer("nobody's", kSession + 1);
    display.session.run_for(soc::kMillisecond);
    host::DisplaySessions& test = display.sessions(33);
    test.connect();
    EXPECT_EQ(test["bev-test"].command(700).status, IoStatus::ok);
    EXPECT_TRUE(display.session.run_until([&] { return peer.commands == std::vector<u16>{700}; }));
    peer.commands.clear();

    display.system.connect();
    for (const auto& record : display.system["system"].property("ZLKDiagnostics").members)
      if (record["name"].text == "ZLKMailboxSharedMemoryEndpointInterface") {
        EXPECT_EQ(record["count"].number, 5u);  // with three of the host's
      }
  }
}
}  // namespace
