#include "tests/services/events.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "host/session.h"
#include "kernel/protocol/system_endpoints.h"

namespace {
struct Machine {
  explicit Machine(bool own_ring) {
    session.image.patches().set('TOwn', u32{own_ring});
    session.boot();
    session.kdebug.request_ring_address();
    session.run_for(soc::kMillisecond);
    if (!own_ring) session.kdebug.start();
  }

  std::vector<u64> read(u32 writer) const {
    std::vector<u64> numbers;
    for (const KdebugEvent& event : session.kdebug.events) {
      if (event.id != event_id(writer)) continue;
      EXPECT_EQ(event.arguments[1], ~event.arguments[0]);
      EXPECT_EQ(event.arguments[2], writer);
      EXPECT_EQ(event.arguments[3], 0u);
      numbers.push_back(event.arguments[0]);
    }
    return numbers;
  }

  soc::Chip chip;
  host::Session session{"tests/services/events", chip};
};

TEST(Events, ReachTheHostOrAreMarkedAsLost) {
  for (const bool own_ring : {false, true}) {
    SCOPED_TRACE(own_ring);
    std::mt19937 random(1);
    Machine machine(own_ring);
    auto& [chip, session] = machine;
    for (u32 step = 0; step < 20; ++step) {
      session.kdebug.enable_reading(random() % 3);
      session.run_for(random() % (20 * soc::kMillisecond));
      session.kdebug.enable_reading(true);
      session.kdebug.request_new_events();
      if (random() % 2) continue;
      session.management.set_host_power_state(KSQ_POWER_SLEEP);
      ASSERT_TRUE(
          session.run_until([&] { return session.management.host_power_state() == KSQ_POWER_SLEEP; }));
      session.run_for(soc::kMillisecond);
      session.management.set_host_power_state(KSQ_POWER_ON);
    }
    session.run_for(soc::kMillisecond);
    session.kdebug.request_new_events();
    session.run_for(soc::kMillisecond);
    u64 missing = 0;
    for (u32 writer = 0; writer < kWriters; ++writer) {
      const auto read = machine.read(writer);
      auto recorded = machine.chip.probe.values(recorded_offset(writer));
      // Discards events that were recorded after the last one that the host has read.
      recorded.erase(std::ranges::find(recorded, read.back()), recorded.end());
      EXPECT_GT(read.size(), 100u);
      EXPECT_TRUE(std::ranges::includes(recorded, std::span(read).first(read.size() - 1)));
      missing += recorded.size() + 1 - read.size();
    }
    const u64 marks = std::ranges::count(session.kdebug.events, kKdebugLostEventsId, &KdebugEvent::id);
    EXPECT_GT(marks, 2u);
    // Each mark for lost events replaces one recorded event. `missing` contains the replaced events, except those after
    // the last event that the host has read: at most one for each writer.
    EXPECT_LE(missing, marks);
    EXPECT_GE(missing + kWriters, marks);
  }
}

// The host has requested a notification and does not answer it.
TEST(Events, DoNotDelayASleepOfTheHost) {
  constexpr struct {
    bool own_ring, starts, resets;
  } cases[] = {{true, false, false}, {false, true, false}, {false, true, true}, {false, false, false}};
  for (const auto& [own_ring, starts, resets] : cases) {
    SCOPED_TRACE(testing::Message() << own_ring << starts << resets);
    soc::Chip chip;
    host::Session session("tests/services/events", chip);
    session.image.patches().set('TOwn', u32{own_ring});
    session.boot();
    session.kdebug.enable_reading(false);
    if (starts) session.kdebug.start();
    session.kdebug.request_new_events();
    session.run_for(50 * soc::kMillisecond);
    if (resets) session.kdebug.reset();
    for (const u32 state : {KSQ_POWER_SLEEP, KSQ_POWER_ON}) {
      session.management.set_host_power_state(state);
      ASSERT_TRUE(session.run_until([&] { return session.management.host_power_state() == state; })) << state;
    }
    session.run_for(soc::kMillisecond);
    session.kdebug.enable_reading(true);
    if (own_ring || starts) {
      EXPECT_TRUE(session.run_until([&] { return !session.kdebug.events.empty(); }));
    }
  }
}

u64 count_notifications(const host::Session& session) {
  return std::ranges::count_if(session.mailbox.transcript, [](const host::MailboxTransfer& traffic) {
    return !traffic.from_host && traffic.endpoint == KSQ_EP_KDEBUG &&
           KdebugWord{traffic.word}.type == kKdebugReady;
  });
}

// While the coprocessor sleeps and wakes, it cannot notify the host that the ring is nearly full. It must do so
// afterwards, or the host would receive no further events.
TEST(Events, ContinueAfterASleepOfTheCoprocessor) {
  std::mt19937 random(1);
  for (const bool own_ring : {false, true}) {
    SCOPED_TRACE(own_ring);
    Machine machine(own_ring);
    auto& [chip, session] = machine;
    session.management.switches_on = false;
    for (u32 round = 0; round < 12; ++round) {
      session.run_for(random() % (3 * soc::kMillisecond));
      session.management.request_power(round % 2 ? KSQ_POWER_SLEEP : KSQ_POWER_SLEEP_UNREACHABLE);
      ASSERT_TRUE(session.run_until([&] { return chip.core.is_off(); }));
      chip.start(chip::kRamAddress);
      ASSERT_TRUE(session.run_until([&] { return session.management.power() == KSQ_POWER_ON; }));
      session.run_for(2 * soc::kMillisecond);
      session.kdebug.events.clear();
      session.run_for(4 * soc::kMillisecond);
      ASSERT_GT(session.kdebug.events.size(), 100u) << round;
    }
  }
}

// The host has not answered the notification from before the sleep.
TEST(Events, AreAnnouncedOnceAfterASleepOfTheCoprocessor) {
  Machine machine(true);
  auto& [chip, session] = machine;
  session.kdebug.enable_reading(false);
  session.kdebug.request_new_events();
  session.run_for(soc::kMillisecond);
  session.management.request_power(KSQ_POWER_SLEEP);
  ASSERT_TRUE(session.run_until([&] { return chip.core.is_off(); }));
  const u64 before = count_notifications(session);
  chip.start(chip::kRamAddress);
  session.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(count_notifications(session), before + 1);
}

// When the host stops the endpoint, it discards the notification that it has not answered.
TEST(Events, ContinueAfterTheHostRestartsTheEndpoint) {
  for (const bool own_ring : {false, true}) {
    SCOPED_TRACE(own_ring);
    Machine machine(own_ring);
    auto& session = machine.session;
    session.kdebug.enable_reading(false);
    session.kdebug.request_new_events();
    session.run_for(soc::kMillisecond);
    session.management.stop(KSQ_EP_KDEBUG);
    session.run_for(soc::kMillisecond);
    session.kdebug.discard_notification();
    session.kdebug.events.clear();
    session.kdebug.enable_reading(true);
    session.management.start(KSQ_EP_KDEBUG);
    EXPECT_TRUE(session.run_until([&] { return session.kdebug.events.size() > 100; }));
  }
}

// If the host answers a notification with an index outside the ring, the notification counts as unanswered.
TEST(Events, InvalidReadPositionsFromTheHostAreIgnored) {
  Machine machine(false);
  auto& session = machine.session;
  const auto answer = [&](u64 index) {
    KdebugWord word;
    word.type = kKdebugConsumed;
    word.value = index;
    session.mailbox[KSQ_EP_KDEBUG].send(word.word);
    session.kdebug.request_new_events();
    session.run_for(soc::kMillisecond);
  };
  session.kdebug.enable_reading(false);
  session.kdebug.request_new_events();
  session.run_for(soc::kMillisecond);
  const u64 before = count_notifications(session);
  ASSERT_GT(before, 0u);
  for (const u64 index : {u64{session.kdebug.capacity()}, u64{1} << 32, u64{1} << 47}) answer(index);
  EXPECT_EQ(count_notifications(session), before);
  answer(0);
  EXPECT_GT(count_notifications(session), before);
}

TEST(Events, AreNotLostAfterTheHostReplacesTheTraceBuffer) {
  std::mt19937 random(1);
  Machine machine(false);
  auto& session = machine.session;
  for (u32 step = 0; step < 200; ++step) {
    session.kdebug.start();
    session.run_for(random() % (200 * soc::kMicrosecond));
  }
  session.kdebug.events.clear();
  session.run_for(10 * soc::kMillisecond);
  session.kdebug.request_new_events();
  session.run_for(soc::kMillisecond);
  const auto read = machine.read(kInterrupt),
             recorded = machine.chip.probe.values(recorded_offset(kInterrupt));
  EXPECT_GT(read.size(), 100u);
  EXPECT_FALSE(std::ranges::search(recorded, read).empty());
}
}  // namespace
