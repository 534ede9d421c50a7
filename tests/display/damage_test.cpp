// needs: images/dispfw
// A host that writes nonsense into the memory that it shares with the display image hurts nobody but itself.
#include <gtest/gtest.h>

#include <random>

#include "host/display/machine.h"

namespace {
// The host's end of an endpoint, whose memory the test can reach.
class Endpoint : public host::LinkEndpoint {
 public:
  Endpoint(host::Session& session, u32 number)
      : LinkEndpoint(session, number, {}, {.tag = kDisplayTag}), memory_(session.memory) {}
  std::span<std::byte> shared;
  u64 wrong_by = 0;  // the address that the image is told

 private:
  LinkMemory provide_memory(u64 size) override {
    const host::Buffer buffer = memory_.allocate(size);
    shared = buffer.bytes;
    return {buffer.address + wrong_by, buffer.bytes.first(size)};
  }
  host::SharedMemory& memory_;
};

TEST(Damage, EndsOneConnectionAtMost) {
  host::DisplayMachine display;
  display.session.boot();
  Endpoint endpoint(display.session, 40);
  std::minstd_rand random(3);
  const std::vector<std::byte> packet(100);
  const auto connect = [&] {
    endpoint.begin();
    ASSERT_TRUE(display.session.run_until([&] { return endpoint.state() == LinkConversation::started; }));
  };
  for (int i = 0; i < 60; ++i) {
    connect();
    auto* const words = reinterpret_cast<u32*>(endpoint.shared.data());
    for (int damage = 0; damage < 3; ++damage) {
      const std::size_t ring = random() % 2 * 4096, indices = random() % 3 * 16;
      words[ring + indices + random() % 2] = random() % 2 ? random() : random() % 20000;
    }
    display.session.mailbox[40].send(link_word(kLinkClientHasWritten).word);
    display.session.run_for(100 * soc::kMicrosecond);
  }
  EXPECT_TRUE(display.session.syslog.has_line("broken ring"));
  endpoint.wrong_by = 100;
  endpoint.begin();
  display.session.run_for(soc::kMillisecond);
  EXPECT_NE(endpoint.state(), LinkConversation::started);
  endpoint.wrong_by = 0;
  connect();
  display.system.connect();
  EXPECT_EQ(display.system["system"].property("name").text, "system");
}
}  // namespace
