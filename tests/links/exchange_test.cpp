// Two coprocessors exchange packets while they and their hosts sleep and wake. An image stops if a packet is missing,
// duplicated, damaged or out of order.
#include "tests/links/exchange.h"

#include <gtest/gtest.h>

#include "host/co_simulation.h"

namespace {
constexpr u64 kSecondRam = chip::kRamAddress + (256 << 20);

struct Coprocessor {
  Coprocessor(u64 address, bool owns_ring_memory, u32 pause, bool retention = true)
      : address(address),
        chip({.ram = address, .retention = retention}),
        session("tests/links/exchange", chip, address) {
    session.image.patches().set('TOwn', owns_ring_memory);
    session.image.patches().set('TPau', pause);
  }
  u32 received() const {
    const auto& words = chip.probe.words;
    const auto last =
        std::find_if(words.rbegin(), words.rend(), [](auto& word) { return word.offset == kReceived; });
    return last == words.rend() ? 0 : static_cast<u32>(last->value) + 1;
  }

  const u64 address;
  soc::Chip chip;
  host::Session session;
};

struct Exchange {
  explicit Exchange(u32 pause = 0, bool retention = true, soc::Time interrupt_delay = 0)
      : owner(chip::kRamAddress, true, pause, retention), client(kSecondRam, false, pause, retention) {
    if (interrupt_delay) client.chip.delay_interrupts([=] { return interrupt_delay; });
    simulation.to(client.session).connect(owner.chip.link(3).peer, client.chip.link(3).peer);
    simulation.to(client.session)
        .share_memory(owner.session.variable("shared_memory", kSharedSize).address, kSharedSize);
    owner.session.boot();
    client.session.boot();
  }
  // Returns after each side has received `count` more packets, or fails.
  void exchange(u32 count) {
    const u32 owner_has = owner.received(), client_has = client.received();
    ASSERT_TRUE(simulation.run_until([&] {
      return owner.received() >= owner_has + count && client.received() >= client_has + count;
    })) << owner.received() - owner_has
        << ' ' << client.received() - client_has;
  }

  Coprocessor owner, client;
  host::CoSimulation simulation{owner.session, client.session};
};

TEST(Exchange, LosesNothingWhenRingsAreFull) {
  Exchange both;
  both.exchange(400);
  EXPECT_FALSE(both.owner.chip.probe.values(kHasNoRoom).empty());
}

// The owner fills its ring as soon as it has described the rings. If the client's interrupts are late, the client learns
// of both at the same time.
TEST(Exchange, BeginsIfInterruptsAreLate) {
  Exchange both(0, true, 50 * soc::kMicrosecond);
  EXPECT_TRUE(both.simulation.run_until([&] { return both.client.received() != 0; }, 5 * soc::kMillisecond));
}

TEST(Exchange, ContinuesAfterOneSideSlept) {
  for (const bool owner_sleeps : {false, true}) {
    SCOPED_TRACE(owner_sleeps);
    Exchange both(20);
    Coprocessor& sleeper = owner_sleeps ? both.owner : both.client;
    Coprocessor& other = owner_sleeps ? both.client : both.owner;
    for (int round = 0; round < 3; ++round) {
      both.exchange(50);
      sleeper.session.management.request_power(KSQ_POWER_SLEEP);
      other.session.management.set_host_power_state(KSQ_POWER_SLEEP_UNREACHABLE);
      ASSERT_TRUE(both.simulation.run_until([&] { return sleeper.chip.core.is_off(); }));
      both.simulation.run_for((7 * round + 1) * soc::kMillisecond);
      other.session.management.set_host_power_state(KSQ_POWER_ON);
      sleeper.chip.start(sleeper.address);
    }
    both.exchange(50);
  }
}

// With little to send, the receiver is usually asleep and has to be woken for each packet.
TEST(Exchange, WakesAnIdleReceiver) {
  for (const bool retention : {true, false}) {
    Exchange both(3'000, retention);
    both.exchange(30);
    EXPECT_LT(both.owner.chip.core.busy() * 5, both.owner.chip.core.now());
  }
}
}  // namespace
