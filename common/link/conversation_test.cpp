// Runs both sides of a link in one program. Each side receives the words that the other side sends.
#include "common/link/conversation.h"

#include <gtest/gtest.h>

#include <deque>
#include <map>
#include <vector>

namespace {
using enum LinkHandshake;
using enum LinkActivation;
using Rings = std::map<LinkCommand, std::span<std::byte>>;

constexpr LinkConfig::Rings kRings{.history = 64, .reads = 512, .writes = 1024};
constexpr u64 kStart = 0x1000;  // address of the shared memory

struct Side : LinkConversation {
  Side(const LinkConfig& config, std::vector<std::byte>& memory) : LinkConversation(config), memory(memory) {}

  void send_word(LinkWord word) override { sent.push_back(word); }
  LinkMemory owner_ring_memory(u64) override {
    if (!has_memory) return {};
    return {kStart + own_offset, std::span(memory).subspan(own_offset), 1024};
  }
  LinkMemory client_memory(u64 size) override { return {kStart + 512, std::span(memory).subspan(512, size)}; }
  std::span<std::byte> map(u64 address, u64 size) override {
    if (address < kStart || address - kStart + size > memory.size()) return {};
    return std::span(memory).subspan(address - kStart, size);
  }
  void release_ring_memory() override { rings.clear(); }
  void set_up_ring(LinkCommand which, std::span<std::byte> memory, bool) override { rings[which] = memory; }
  void read_ring() override { ++reads; }
  void on_opened() override { ++times_opened; }
  void on_activity_changed(LinkActivity activity) override { changes.push_back(activity); }
  void on_stopped() override { ++stops; }

  std::vector<std::byte>& memory;
  std::deque<LinkWord> sent;
  bool has_memory = false;
  u64 own_offset = 0;  // where the side's own memory begins
  Rings rings;
  std::vector<LinkActivity> changes;
  int times_opened = 0, stops = 0, reads = 0;
};

struct Pair {
  Pair(LinkHandshake handshake, LinkActivation activation, bool owner_has_memory)
      : owner({handshake, activation, kRings}, memory), client({opposite(handshake), activation}, memory) {
    owner.has_memory = owner_has_memory;
  }
  static LinkHandshake opposite(LinkHandshake handshake) {
    switch (handshake) {
      case send_ready: return wait_for_ready;
      case wait_for_ready: return send_ready;
      case wait_for_go_message: return send_go_message;
      case send_go_message: return wait_for_go_message;
    }
    return send_ready;
  }
  static bool pass(Side& from, Side& to) {
    if (from.sent.empty()) return false;
    const LinkWord word = from.sent.front();
    from.sent.pop_front();
    EXPECT_TRUE(to.receive(word)) << std::hex << word.word;
    return true;
  }
  void exchange_words() {
    while (pass(owner, client) || pass(client, owner)) {
    }
  }
  void begin() {
    owner.begin();
    client.begin();
    if (owner.config.activation == always_on) client.set_client_ready();
    exchange_words();
  }

  std::vector<std::byte> memory = std::vector<std::byte>(4096);
  Side owner, client;
};

bool are_equal(const Rings& left, const Rings& right) {
  return std::ranges::equal(left, right, [](const auto& a, const auto& b) {
    return a.first == b.first && a.second.data() == b.second.data() && a.second.size() == b.second.size();
  });
}

TEST(Conversation, BothSidesAgreeOnTheRingsOfEveryKindOfLink) {
  for (const LinkHandshake handshake : {send_ready, wait_for_ready, wait_for_go_message, send_go_message})
    for (const LinkActivation activation : {controlled_by_both_sides, controlled_by_client, always_on})
      for (const bool has_memory : {false, true}) {
        SCOPED_TRACE(testing::Message() << int(handshake) << ' ' << int(activation) << ' ' << has_memory);
        Pair pair(handshake, activation, has_memory);
        pair.begin();
        for (Side* const side : {&pair.owner, &pair.client}) {
          EXPECT_EQ(side->state(), LinkConversation::started);
          EXPECT_EQ(side->activity(), LinkActivity::running);
          EXPECT_EQ(side->times_opened, 1);
        }
        EXPECT_EQ(pair.owner.rings.size(), 3u);
        EXPECT_TRUE(are_equal(pair.owner.rings, pair.client.rings));
      }
}

// The words that the display, the always-on processor and the sensing coprocessor exchange with each other and with
// their host.
TEST(Conversation, SendsTheExpectedWordsOnEachLink) {
  struct Case {
    const char* link;
    LinkConfig config;
    bool has_memory;
    std::vector<u64> received, sent;
  };
  constexpr LinkConfig::Rings host_rings{.reads = 16384, .writes = 16384},
      motion{.reads = 512, .writes = 2048};
  const u64 place = u64{kStart};
  for (const Case& c : {
           Case{"display to host",
                {wait_for_ready, controlled_by_both_sides, host_rings},
                false,
                {0x80'0000'0000'0008, 0xA1'0000'0000'0000 | place, 0xA3'0000'0000'0000},
                {0xA0'0000'0000'0008, 0x89'0000'0200'CAFE, 0x8A'0000'0100'CAFE, 0x8B'0100'0100'CAFE,
                 0x86'0000'0000'0000}},
           Case{"hub to host",
                {send_ready, controlled_by_client, host_rings},
                false,
                {0xA0'0000'0000'0008, 0xA1'0000'0000'0000 | place, 0xA3'0000'0000'0000, 0xC2'0000'0000'0000},
                {0x80'0000'0000'0008, 0x89'0000'0200'CAFE, 0x8A'0000'0100'CAFE, 0x8B'0100'0100'CAFE,
                 0x86'0000'0000'0000, 0xC3'0000'0000'0000}},
           Case{"hub to sensing",
                {wait_for_go_message, always_on, motion},
                true,
                {0xA0'0000'0000'0000, 0xA5'0000'0000'0000},
                {0x8D'0000'0000'0400, 0x8E'0000'0000'0000 | place, 0x8A'0010'0008'CAFE, 0x8B'0018'0020'CAFE,
                 0x88'0000'0000'0000}},
           Case{"display to hub",
                {wait_for_ready, controlled_by_both_sides},
                false,
                {0x80'0000'0000'0008, 0x8D'0000'0000'0010, 0x8E'0000'0000'0000 | place, 0x8A'0000'0008'CAFE,
                 0x8B'0008'0008'CAFE, 0x86'0000'0000'0000},
                {0xA0'0000'0000'0008, 0xA3'0000'0000'0000}},
       }) {
    SCOPED_TRACE(c.link);
    std::vector<std::byte> memory(64 << 10);
    Side side(c.config, memory);
    side.has_memory = c.has_memory;
    side.begin();
    for (const u64 word : c.received) EXPECT_TRUE(side.receive({word})) << std::hex << word;
    std::vector<u64> sent;
    for (const LinkWord word : side.sent) sent.push_back(word.word);
    EXPECT_EQ(sent, c.sent);
  }
}

TEST(Conversation, StopsAndStartsFromEitherSide) {
  for (const bool owner_stops : {false, true}) {
    Pair pair(send_ready, controlled_by_both_sides, false);
    pair.begin();
    Side& first = owner_stops ? pair.owner : pair.client;
    Side& other = owner_stops ? pair.client : pair.owner;
    other.changes.clear();
    EXPECT_FALSE(first.stop());
    pair.exchange_words();
    EXPECT_EQ(first.stops, 1);
    EXPECT_EQ(first.state(), LinkConversation::stopped);
    first.start();
    pair.exchange_words();
    EXPECT_EQ(other.changes, (std::vector{LinkActivity::stopping, LinkActivity::stopped,
                                          LinkActivity::starting, LinkActivity::running}));
    EXPECT_EQ(first.state(), LinkConversation::started);
    EXPECT_EQ(other.state(), LinkConversation::started);
  }
}

TEST(Conversation, CarriesOutAStopRequestedBeforeTheStart) {
  Pair pair(send_ready, controlled_by_both_sides, false);
  pair.owner.begin();
  pair.client.begin();
  while (pair.client.state() != LinkConversation::waiting_for_start_confirmation)
    Pair::pass(pair.owner, pair.client) || Pair::pass(pair.client, pair.owner);
  EXPECT_FALSE(pair.client.stop());
  pair.exchange_words();
  EXPECT_EQ(pair.client.stops, 1);
  EXPECT_EQ(pair.owner.activity(), LinkActivity::stopped);
}

TEST(Conversation, ClientWaitsWhileTheOwnerIsStopped) {
  Pair pair(send_ready, controlled_by_both_sides, false);
  EXPECT_TRUE(pair.owner.stop());
  pair.begin();
  EXPECT_EQ(pair.client.state(), LinkConversation::waiting_for_start_confirmation);
  pair.owner.start();
  pair.exchange_words();
  EXPECT_EQ(pair.client.state(), LinkConversation::started);
  EXPECT_EQ(pair.owner.state(), LinkConversation::started);
}

TEST(Conversation, BeginsAgainAfterShutdown) {
  Pair pair(wait_for_ready, controlled_by_both_sides, false);
  for (int round = 1; round < 4; ++round) {
    pair.begin();
    EXPECT_EQ(pair.owner.times_opened, round);
    Side& first = round % 2 ? pair.owner : pair.client;
    first.shut_down();
    pair.exchange_words();
    for (Side* const side : {&pair.owner, &pair.client}) {
      EXPECT_EQ(side->activity(), LinkActivity::shut_down);
      EXPECT_EQ(side->reads, round) << "what was written before counts";
      EXPECT_TRUE(side->rings.empty());
    }
  }
}

// The side that speaks first was restarted and has lost its state. The other side may be in any state.
TEST(Conversation, BeginsAgainAfterARestartAtAnyTime) {
  for (const LinkHandshake handshake : {send_ready, wait_for_ready, wait_for_go_message, send_go_message})
    for (const LinkActivation activation : {controlled_by_both_sides, controlled_by_client, always_on})
      for (const bool has_memory : {false, true})
        for (std::size_t words = 0; words < 12; ++words) {
          SCOPED_TRACE(testing::Message()
                       << int(handshake) << ' ' << int(activation) << ' ' << has_memory << ' ' << words);
          Pair pair(handshake, activation, has_memory);
          pair.owner.begin();
          pair.client.begin();
          if (activation == always_on) pair.client.set_client_ready();
          for (std::size_t passed = 0; passed < words; ++passed)
            Pair::pass(pair.owner, pair.client) || Pair::pass(pair.client, pair.owner);
          Side& first = handshake == send_ready || handshake == send_go_message ? pair.owner : pair.client;
          first.sent.clear();
          (&first == &pair.owner ? pair.client : pair.owner).sent.clear();
          first.begin();
          pair.exchange_words();
          for (Side* const side : {&pair.owner, &pair.client}) {
            EXPECT_EQ(side->state(), LinkConversation::started);
            EXPECT_EQ(side->activity(), LinkActivity::running);
          }
          EXPECT_EQ(pair.owner.rings.size(), 3u);
          EXPECT_TRUE(are_equal(pair.owner.rings, pair.client.rings));
        }
}

TEST(Conversation, ClientUsesTheNewMemoryOfARestartedOwner) {
  Pair pair(send_ready, controlled_by_client, true);
  pair.begin();
  pair.owner.own_offset = 512;
  pair.begin();
  EXPECT_EQ(pair.client.rings.size(), 3u);
  EXPECT_TRUE(are_equal(pair.owner.rings, pair.client.rings));
}

TEST(Conversation, StartsAgainRightAfterAStop) {
  for (const LinkActivation activation : {controlled_by_both_sides, controlled_by_client}) {
    Pair pair(send_ready, activation, false);
    pair.begin();
    EXPECT_FALSE(pair.client.stop());
    pair.client.start();
    pair.exchange_words();
    EXPECT_EQ(pair.client.state(), LinkConversation::started);
    EXPECT_EQ(pair.owner.activity(), LinkActivity::running);
  }
}

// The client announces itself twice before the owner starts. The owner answers each announcement, so the client
// receives the memory's address twice.
TEST(Conversation, ClientUsesTheMemoryThatTheOwnerAnnouncedLast) {
  Pair pair(wait_for_go_message, always_on, true);
  pair.client.begin();
  pair.client.begin();
  pair.client.set_client_ready();
  ASSERT_EQ(pair.client.sent.size(), 2u);
  pair.owner.begin();
  while (Pair::pass(pair.client, pair.owner)) {
  }
  while (!pair.owner.sent.empty()) EXPECT_TRUE(Pair::pass(pair.owner, pair.client));
  EXPECT_EQ(pair.client.state(), LinkConversation::started);
  EXPECT_TRUE(are_equal(pair.owner.rings, pair.client.rings));
}

TEST(Conversation, NotifiesTheSenderWhenAFullRingHasSpaceAgain) {
  Pair pair(send_ready, controlled_by_both_sides, false);
  pair.begin();
  LinkWord full = link_word(kLinkRingFull, 100);
  full.waits = 1;
  EXPECT_TRUE(pair.owner.receive(full));
  EXPECT_EQ(pair.owner.reads, 1);
  ASSERT_EQ(pair.owner.sent.size(), 1u);
  EXPECT_EQ(pair.owner.sent[0].word, 0xA7'0001'0000'0000u);
}

TEST(Conversation, RejectsWordsThatAreInvalidInItsState) {
  for (const LinkActivation activation : {controlled_by_both_sides, controlled_by_client, always_on}) {
    Pair pair(send_ready, activation, false);
    const auto try_all = [&](Side& side) {
      const std::size_t sent = side.sent.size();
      const auto state = side.state();
      for (u32 command = 0; command < 0x100; ++command) {
        if (side.is_open()) break;
        // Skips the commands that can be valid with the value 0. All others must be rejected in every state before the
        // rings exist.
        const LinkWord word{u64{command} << 48};
        if (command == kLinkGo || command == kLinkReady || command == kLinkSetupComplete ||
            command == kLinkClientReady || command == kLinkMemorySize || command == kLinkMemoryAddress)
          continue;
        EXPECT_FALSE(side.receive(word)) << std::hex << command;
      }
      EXPECT_EQ(side.sent.size(), sent);
      EXPECT_EQ(side.state(), state);
    };
    pair.owner.begin();
    pair.client.begin();
    do {
      try_all(pair.owner);
      try_all(pair.client);
    } while (Pair::pass(pair.owner, pair.client) || Pair::pass(pair.client, pair.owner));
  }
}

// The client of such a link requests the start, and never confirms one.
TEST(Conversation, ClientCannotStartTheOwnerByConfirmingAStart) {
  Pair pair(send_ready, controlled_by_client, false);
  pair.begin();
  EXPECT_FALSE(pair.client.stop());
  pair.exchange_words();
  for (const LinkCommand command : {kLinkStarted, kLinkSpaceAvailable})
    EXPECT_FALSE(pair.owner.receive(link_word(command))) << std::hex << command;
  EXPECT_EQ(pair.owner.activity(), LinkActivity::stopped);
}

TEST(Conversation, ClientRefusesRingsOutsideTheMemory) {
  std::vector<std::byte> memory(4096);
  Side client({send_go_message, always_on}, memory);
  client.begin();
  EXPECT_FALSE(client.receive(make_link_ring_word(kLinkRingToOwner, 64, 0)));
  EXPECT_TRUE(client.receive(link_word(kLinkMemoryAddress, kStart)));
  // The first size is larger than the memory that can be mapped. The client then discards both the size and the
  // address, so the owner must send both again.
  EXPECT_FALSE(client.receive(link_word(kLinkMemorySize, 1000)));
  EXPECT_TRUE(client.receive(link_word(kLinkMemorySize, 1024 / LinkWord::kBytesPerSizeUnit)));
  EXPECT_TRUE(client.receive(link_word(kLinkMemoryAddress, kStart)));
  EXPECT_FALSE(client.receive(make_link_ring_word(kLinkRingToOwner, 64, 1024)));
  EXPECT_FALSE(client.receive(make_link_ring_word(kLinkRingToOwner, 1088, 0)));
  EXPECT_TRUE(client.rings.empty());
  EXPECT_TRUE(client.receive(make_link_ring_word(kLinkRingToOwner, 1024, 0)));
  EXPECT_FALSE(client.receive(make_link_ring_word(kLinkRingToOwner, 512, 0))) << "twice";
  EXPECT_EQ(client.rings.size(), 1u);
}
}  // namespace
