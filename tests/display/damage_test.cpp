// needs: images/dispfw
// Corrupts the memory that the host shares with the display image. This may only affect the host's own connection.
#include <gtest/gtest.h>

#include <random>

#include "host/display/machine.h"
#include "kit/endpoints/packet_types.h"

namespace {
// The host's side of an endpoint. The test can write to its shared memory.
class Endpoint : public host::LinkEndpoint {
 public:
  Endpoint(host::Session& session, u32 number)
      : LinkEndpoint(session, number, {}, {.tag = kDisplayTag}), memory_(session.memory) {}
  std::span<std::byte> shared;
  u64 wrong_by = 0;  // is added to the address of the buffer that the image receives

 private:
  LinkMemory client_memory(u64 size) override {
    const host::Buffer buffer = memory_.allocate(size);
    shared = buffer.bytes;
    return {buffer.address + wrong_by, buffer.bytes.first(size)};
  }
  host::SharedMemory& memory_;
};

TEST(CorruptedData, AffectsOnlyTheConnectionWhoseMemoryIsCorrupted) {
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
    display.session.mailbox[40].send(link_word(kLinkNotifyOwner).word);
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

// Generates random packets. Each part is valid or nearly valid, but the combination is random.
class Nonsense {
 public:
  explicit Nonsense(const host::Buffer& memory) : memory_(memory) {}

  std::vector<std::byte> message() {
    payload_.clear();
    const u32 category = random_() % 4;
    if (category) add(u32{0});
    if (category == 3) add(locations());
    for (const char letter : one_of<std::string_view>({"name", {"\4\0\0\0gain12", 10}, "ZLKDiagnostics", ""}))
      add(letter);
    for (u32 i = one_of({0, 0, 40, 300}); i; --i) add(static_cast<u8>(random_()));
    const Packet packet{.category = PacketCategory(category),
                        .type = one_of<u16>({2, 3, 18, 19, 26, 27, 48, 50, 64, 65, 66, 67, 192, 193, 999}),
                        .response_size = one_of<u32>({0, 0, 4096, 0xFFFF'FFFF})};
    const u32 size = random_() % 20 ? static_cast<u32>(payload_.size()) : random_();
    const PacketHeaders headers(packet, size, 0, 0, PacketVersion(one_of({3, 4})));
    std::vector<std::byte> message(headers.bytes().begin(), headers.bytes().end());
    message.insert(message.end(), payload_.begin(), payload_.end());
    return message;
  }
  u32 one_of_the_first(u32 count) { return random_() % count; }

 private:
  template <typename T>
  T one_of(std::initializer_list<T> choice) {
    return choice.begin()[random_() % choice.size()];
  }
  template <typename T>
  void add(const T& part) {
    const auto bytes = bytes_of(part);
    payload_.insert(payload_.end(), bytes.begin(), bytes.end());
  }
  OutOfLineBufferLocations locations() {
    const auto address = [&] { return one_of<u64>({0, memory_.address, memory_.address + 4096, 5}); };
    const auto size = [&] { return one_of<u32>({0, 4, 100, 1 << 20, 100'000'000, 0xFFFF'FFFF}); };
    return {address(), address(), size(), size(), 0, one_of<u8>({0, 0, 1})};
  }

  const host::Buffer memory_;
  std::minstd_rand random_{5};
  std::vector<std::byte> payload_;
};

TEST(CorruptedData, PacketsWithRandomContentAreRejected) {
  host::DisplayMachine display;
  display.session.boot();
  display.system.connect();
  Nonsense nonsense(display.session.memory.allocate(4 << 20));
  for (u32 endpoint = 32; endpoint <= 42; ++endpoint) {
    host::DisplaySessions& sessions = display.sessions(endpoint);
    sessions.on_answer = [](const Packet&) {};
    sessions.connect();
    for (int i = 0; i < 150; ++i) {
      const auto message = nonsense.message();
      const std::array parts{PayloadPart(message)};
      ASSERT_TRUE(display.session.run_until(
          [&] { return sessions.link.send(parts, nonsense.one_of_the_first(4)) == RingStatus::written; },
          5 * soc::kSecond));
    }
    sessions.on_answer = nullptr;
    sessions.connect();
  }
  EXPECT_EQ(display.system["system"].property("name").text, "system");
}
}  // namespace
