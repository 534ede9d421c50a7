#include "hub/links/baseband/link.h"

#include <gtest/gtest.h>

#include <deque>
#include <vector>

#include "hub/framework/profile/profiler.h"
#include "hub/native/framework.h"
#include "kernel/native/processor.h"
#include "kernel/power/power.h"

Profiler* HMX_profiler_get(u32) { return nullptr; }
void HMX_profile_event6(Profiler*, u32, u32, u32, u32, u32, u32, u32) {}
void HMX_profile_data6(Profiler*, u32, u32, u32, const void*, u32) {}

int power_holds = 0;
void _ksq_power_hold_update(bool take) { power_holds += take ? 1 : -1; }

namespace {
constexpr u64 kByteTime = 7;  // in microseconds

// Simulated UART with a peer that answers link commands immediately, or not at all.
struct PlayedUart final : UartDevice {
  struct Sent {
    u8 type, first;  // `first`: first byte of the payload
    u64 time;
  };

  void init() override {}
  void setLinkPower(bool on) override { is_powered = on; }
  void setSubdomainPower(Pin pin, PinUse use, Pull) override { uses[pin] = use; }
  void configure(u32 rate, u32) override { this->rate = rate; }
  void startTransmit() override { transmission_continued = true; }
  void stopTransmit() override { transmission_continued = false; }
  void startReceive() override { receives = true; }
  void stopReceive() override { receives = false; }

  u64 write(Bytes data, bool) override {
    StoredPacket<256> packet;
    std::ranges::copy(data, packet.free_space().begin());
    packet.received(data.size());
    EXPECT_EQ(packet.parse(), UartBasebandPacket::ParseResult::complete);
    sent.push_back({packet.type(), std::to_integer<u8>(packet.payload()[0]), HMX_get_time()});
    if (packet.type() == kBasebandLinkCommand && answers) arrives(data);
    sent_.argument = this;
    sent_.callback = [](void* uart) { static_cast<PlayedUart*>(uart)->call(kDataTransmitted); };
    KSQ_timer_call_after(&sent_, kByteTime * data.size());
    return data.size();
  }
  void arrives(Bytes data) {
    arrived_.insert(arrived_.end(), data.begin(), data.end());
    call(kDataReceived);
  }
  u64 read(std::span<std::byte> out) override {
    const u64 count = std::min<u64>(out.size(), arrived_.size());
    std::copy_n(arrived_.begin(), count, out.begin());
    arrived_.erase(arrived_.begin(), arrived_.begin() + static_cast<s64>(count));
    return count;
  }
  void call(Event event) { callbacks_[event](); }

  std::vector<Sent> sent;
  std::array<PinUse, kPinCount> uses{};
  u32 rate = 0;
  bool is_powered = false, transmission_continued = false, receives = false, answers = true;

 private:
  std::deque<std::byte> arrived_;
  _ksq_timer_call sent_{};
};

struct World {
  PlayedUart uart;
  UartBasebandLink link{uart, 0, 1'500'000};
  StoredPacket<256> received, first, second;
  StoredPacket<64> command;
  Bytes prefix;
};
std::deque<World> worlds;  // never destroyed, because the run loop keeps their event sources

struct BasebandLink : testing::Test {
  BasebandLink() {
    static bool is_first = true;
    native_start_threads();
    if (std::exchange(is_first, false)) HMX_main_runloop.init("main", nullptr, 256, kTestThreadPriority - 1);
    HMX_main_runloop.call([this] {
      link.start(HMX_main_runloop);
      link.attach(world.received, world.command, world.prefix);
    });
  }
  // Quiesces the link, so that no events of this test reach the next one.
  ~BasebandLink() override {
    act([this] { link.setQuiesced(true); });
    EXPECT_FALSE(uart.is_powered);
    EXPECT_EQ(power_holds, 0);
  }

  template <typename Action>
  void act(Action action) {
    HMX_main_runloop.call(action);
  }

  void send(UartBasebandPacket& packet, u8 number, bool allows_early_sleep = false) {
    ASSERT_TRUE(packet.claim());
    packet.completion = {[](void* test, IoStatus status, UartBasebandPacket&) {
                           static_cast<BasebandLink*>(test)->completions.push_back(status);
                         },
                         this};
    packet.init(kBasebandMotion, allows_early_sleep);
    packet.append(bytes_of(number));
    packet.seal(number);
    link.send(packet);
  }
  std::vector<int> sent() const {  // link commands are represented by negative numbers
    std::vector<int> result;
    for (const auto& [type, first, time] : uart.sent)
      result.push_back(type == kBasebandLinkCommand ? -1 - first : first);
    return result;
  }
  u32 count(UartBasebandLink::Property key) const {
    u32 value = 0;
    EXPECT_EQ(link.getProperty(key, &value), IoStatus::ok);
    return value;
  }

  static constexpr int kWake = -1, kSleep = -2;
  World& world = worlds.emplace_back();
  PlayedUart& uart = world.uart;
  UartBasebandLink& link = world.link;
  UartBasebandPacket &first = world.first, &second = world.second;
  std::vector<IoStatus> completions;
};

TEST_F(BasebandLink, WakesThePeerAndSleepsAfterSending) {
  send(first, 1);
  send(second, 2);
  native_run_for(4'000);
  EXPECT_EQ(sent(), (std::vector<int>{kWake, 1, 2}));
  EXPECT_GE(uart.sent[2].time - uart.sent[1].time, 500u);
  EXPECT_TRUE(uart.is_powered);
  native_run_for(5'000);
  EXPECT_EQ(sent(), (std::vector<int>{kWake, 1, 2, kSleep}));
  EXPECT_EQ(completions, (std::vector<IoStatus>{IoStatus::ok, IoStatus::ok}));
  EXPECT_EQ(count(UartBasebandLink::kCompletedWakeCount), 1u);
  EXPECT_FALSE(uart.is_powered);
  EXPECT_EQ(uart.uses[UartDevice::kReceivePin], UartDevice::PinUse::interrupt_on_rising_edge);
}

TEST_F(BasebandLink, SleepsWithoutAQuietTimeIfThePacketRequestsIt) {
  send(first, 1, true);
  native_run_for(2'000);
  EXPECT_EQ(sent(), (std::vector<int>{kWake, 1, kSleep}));
}

TEST_F(BasebandLink, GivesUpAfterRetriesIfThePeerIsSilent) {
  uart.answers = false;
  EXPECT_EQ(link.setProperty(UartBasebandLink::kWakeRetries, 2), IoStatus::ok);
  send(first, 1);
  native_run_for(149'000);
  EXPECT_TRUE(completions.empty());
  native_run_for(2'000);
  EXPECT_EQ(completions, std::vector{IoStatus::aborted});
  EXPECT_EQ(count(UartBasebandLink::kWakeTimeoutCount), 3u);
  EXPECT_EQ(count(UartBasebandLink::kAbandonedWakeCount), 1u);
  uart.answers = true;
  send(first, 2);
  native_run_for(3'000);
  EXPECT_EQ(uart.sent.back().first, 2);
}

TEST_F(BasebandLink, ReceivesWhenThePeerWakesIt) {
  uart.call(UartDevice::kPeerWakes);
  native_run_for(1'900);
  EXPECT_FALSE(uart.receives);
  native_run_for(300);
  EXPECT_TRUE(uart.receives);
  EXPECT_EQ(sent(), std::vector{kWake});
  StoredPacket<64> sleep;
  sleep.buildLinkCommand(BasebandCommand::sleep, {}, {});
  uart.arrives(sleep.frame());
  native_run_for(1'000);
  EXPECT_EQ(sent(), (std::vector<int>{kWake, kSleep}));
  EXPECT_FALSE(uart.is_powered);
  EXPECT_EQ(count(UartBasebandLink::kPeerWakeCount), 1u);
}

TEST_F(BasebandLink, WakesAgainToSendPacketsThatAreStillQueued) {
  EXPECT_EQ(link.setProperty(UartBasebandLink::kAwakeWindow, 100), IoStatus::ok);
  send(first, 1);
  send(second, 2);
  native_run_for(10'000);
  EXPECT_EQ(completions.size(), 2u);
  EXPECT_GE(count(UartBasebandLink::kWakeAttemptCount), 1u);
  EXPECT_EQ(uart.sent.back().type, kBasebandLinkCommand);
}

// While the link is quiesced, nothing is sent; waiting packets are sent when it resumes.
TEST_F(BasebandLink, LosesNoPacketsIfPausedAndResumedAtAnyTime) {
  for (u64 moment = 0; moment < 8'000; moment += 37) {
    uart.sent.clear();
    completions.clear();
    if (moment % 2) uart.call(UartDevice::kPeerWakes);
    send(first, 1);
    send(second, 2);
    native_run_for(moment);
    act([this] { link.setQuiesced(true); });
    ASSERT_FALSE(uart.is_powered) << moment;
    const u64 before = uart.sent.size();
    native_run_for(60'000);
    ASSERT_TRUE(link.isQuiesced()) << moment;
    ASSERT_EQ(uart.sent.size(), before) << moment;
    act([this] { link.setQuiesced(false); });
    native_run_for(60'000);
    ASSERT_EQ(completions.size(), 2u) << moment;
    ASSERT_FALSE(uart.is_powered) << moment;
  }
}
}  // namespace
