// needs: images/hubfw
// The audio hardware has to confirm certain operations. Each of them fails in turn, once or permanently.
#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <set>

#include "host/hub/haptics.h"
#include "host/hub/machine.h"
#include "hub/audio/exposure/protocol.h"
#include "hub/audio/microphone/protocol.h"

namespace {
struct Steps {
  u32 count = 0, failing = ~0u;  // `failing` is the number of the operation that fails
  bool is_for_good = false;
  u64 dead = 0;  // the failing register, if the failure is permanent

  bool fails(u64 address) {
    const bool is_it = count++ == failing || address == dead;
    if (is_it && is_for_good) dead = address;
    return is_it;
  }
};

// Intercepts the core's accesses to registers of the hardware. A failing write does not reach the hardware, and its
// operation stays pending. Only writes that change bits of `confirmed` are operations that can fail.
class Unreliable final : public soc::Device {
 public:
  Unreliable(soc::Core& core, Steps& steps, soc::Device& hardware, u64 block, u64 start, u64 size,
             u32 pending, u32 confirmed = ~0u)
      : steps_(steps),
        hardware_(hardware),
        address_(block + start),
        start_(start),
        pending_(pending),
        confirmed_(confirmed) {
    core.add_device(address_, size, *this);
  }
  u64 read(u64 offset, int width) override {
    return hardware_.read(start_ + offset, width) | (offset == failed_ ? pending_ : 0);
  }
  void write(u64 offset, int width, u64 value) override {
    const bool changes = (value ^ read(offset, width)) & confirmed_;
    failed_ = changes && steps_.fails(address_ + offset) ? offset : ~u64{0};
    if (failed_ != offset) hardware_.write(start_ + offset, width, value & ~u64{pending_});
  }

 private:
  Steps& steps_;
  soc::Device& hardware_;
  const u64 address_, start_;
  const u32 pending_, confirmed_;
  u64 failed_ = ~u64{0};
};

struct AudioFailures : testing::Test {
  struct Booted : host::HubMachine {
    Booted() {
      session.boot();
      driver.start();
    }
  };
  AudioFailures() {
    using namespace chip;
    const auto watch_power = [this](u64 offset, u64 size, u32 pending) {
      registers.emplace_back(machine.chip.core, steps, machine.chip.power_manager,
                             kAlwaysOnPowerManagerAddress, offset, size, pending);
    };
    watch_power(0x3'5004, 0x5C, 1u << 30);            // clocks
    watch_power(0x3'9808, 0x30, 1u << 30 | 1 << 18);  // clocks of the microphones
    watch_power(0x8'8010, 0xA4, 0);                   // power domains
    registers.emplace_back(machine.chip.core, steps, machine.chip.window("always-on control"),
                           kAlwaysOnPeripheralsAddress, kGate, 4, 1 << 1);
    const auto watch_interface = [this](u64 offset, u32 pending, u32 confirmed) {
      registers.emplace_back(machine.chip.core, steps, machine.board.microphone.interface(),
                             kMicrophoneInterfaceAddress, offset, 4, pending, confirmed);
    };
    watch_interface(0x0C, 1 << 1, ~0u);  // flush
    watch_interface(0x10, 0, 1 << 0);    // start
    watch_interface(0x24, 1 << 0, ~0u);  // reset
  }
  static constexpr u64 kPower = chip::kAlwaysOnPowerManagerAddress, kGate = 0x500;

  u64 power(u64 offset) { return machine.chip.power_manager.get(offset); }

  // Returns the registers of all clocks and power domains that are switched on.
  std::set<u64> powered() {
    std::set<u64> on;
    const auto check_registers = [&](std::initializer_list<u64> offsets, u32 bits) {
      for (const u64 offset : offsets)
        if (power(offset) & bits) on.insert(kPower + offset);
    };
    check_registers({0x8'8010, 0x8'8040, 0x8'8088, 0x8'8090, 0x8'8098, 0x8'80A0, 0x8'80A8, 0x8'80B0}, 0xF);
    check_registers(
        {0x3'5004, 0x3'5008, 0x3'500C, 0x3'505C, 0x3'5020, 0x3'502C, 0x3'9824, 0x3'9828, 0x3'9834}, 1u << 31);
    check_registers({0x3'980C}, 1 << 19);
    for (const u32 shim : {0x3F, 0x4D})  // power states of the DMA shim, and of the fabric behind it
      if (const u64 state = chip::always_on_power_state(shim); machine.chip.power_manager.get(state) & 0xF)
        on.insert(chip::kAlwaysOnPowerManagerAddress + state);
    if (machine.chip.window("always-on control").get(kGate) & 1)
      on.insert(chip::kAlwaysOnPeripheralsAddress + kGate);
    return on;
  }

  u64 sounds_in(soc::Time time) {
    audio.sounds.clear();
    machine.session.run_for(time);
    return audio.sounds.size();
  }
  void fail(u32 step, bool for_good) { steps = {.failing = step, .is_for_good = for_good}; }
  // Ends the simulated failure. Afterwards the image switches off everything that is still on without a client.
  void recover() {
    fail(~0u, false);
    machine.session.run_for(soc::kSecond / 4);
    EXPECT_EQ(powered(), std::set<u64>{});
  }

  // Lets the host sleep for a moment.
  void sleep() {
    constexpr u32 kAudioLink = 37;
    const host::LinkEndpoint& link = machine.driver.link(kAudioLink);
    machine.driver.stop();
    ASSERT_TRUE(machine.session.run_until([&] { return link.state() == LinkConversation::stopped; }));
    machine.session.run_for(20 * soc::kMillisecond);
    machine.driver.start();
  }

  void load_haptics() {
    ASSERT_EQ(machine.controller.connect(), IoStatus::ok);
    machine.session.run_for(20 * soc::kMillisecond);
    ASSERT_EQ(haptics.load_firmware(host::audio_processor_firmware()), IoStatus::ok);
    ASSERT_EQ(haptics.load_waveform(0, host::tap_waveform(150, 2)), IoStatus::ok);
  }
  void tap() {
    machine.board.motor.pulses.clear();
    EXPECT_EQ(haptics.power('pwrd'), IoStatus::ok);
    EXPECT_EQ(haptics.tap(0), IoStatus::ok);
    machine.session.run_for(30 * soc::kMillisecond);
    EXPECT_EQ(haptics.power('idle'), IoStatus::ok);
    EXPECT_EQ(machine.board.motor.pulses.size(), 1u);
    EXPECT_EQ(powered(), std::set<u64>{});
  }

  Booted machine;
  host::HubHaptics haptics{machine.driver};
  host::HubAudio audio{machine.driver};  // after `haptics`, because the last one receives the recordings
  Steps steps;
  std::deque<Unreliable> registers;
};

TEST_F(AudioFailures, LeaveNothingSwitchedOn) {
  ASSERT_EQ(powered(), std::set<u64>{});
  // The first start also makes settings that persist. Without it, the first start below would have more steps than the
  // others.
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  ASSERT_EQ(audio.power('lpai', 'idle'), IoStatus::ok);
  for (const u32 chain : {'lpai', 'lai ', 'aprv', 'dos0', 'lgai'}) {
    fail(~0u, false);
    ASSERT_EQ(audio.power(chain, 'runn'), IoStatus::ok);
    const u32 steps_up = steps.count;
    ASSERT_EQ(audio.power(chain, 'idle'), IoStatus::ok);
    const u32 all_steps = steps.count;
    ASSERT_GE(steps_up, 16u);
    ASSERT_GE(all_steps, steps_up + 10);
    // Counts the failures that prevent the start. After the configuration of the clocks, the start switches their
    // reference clock off. If only this fails, the start succeeds, because the microphone needs that clock anyway.
    u32 failures = 0;
    for (const bool for_good : {false, true})
      for (u32 step = 0; step < all_steps; ++step) {
        SCOPED_TRACE(testing::Message()
                     << "step " << step << " of " << all_steps << (for_good ? " for good" : ""));
        fail(step, for_good);
        const bool is_up = audio.power(chain, 'runn') == IoStatus::ok;
        failures += !is_up;
        if (is_up) {
          EXPECT_NE(machine.board.microphone.clock_frequency(), 0u);
        }
        const IoStatus down = audio.power(chain, 'idle');
        if (step >= steps_up && for_good) {
          EXPECT_NE(down, IoStatus::ok);
        }
        std::set<u64> on = powered();
        on.erase(steps.dead);
        EXPECT_EQ(on, std::set<u64>{});

        recover();
        EXPECT_EQ(audio.power(chain, 'runn'), IoStatus::ok);
        if (chain == 'lpai') {
          EXPECT_GT(sounds_in(50 * soc::kMillisecond), 0u);
        }
        EXPECT_EQ(audio.power(chain, 'idle'), IoStatus::ok);
        EXPECT_EQ(powered(), std::set<u64>{});
      }
    EXPECT_GE(failures, 2 * (steps_up - 2));
  }
}

// If a new client uses the same clock as the existing clients, the clock is not switched, so that nothing can fail.
// Only a new client that needs a better clock with another frequency interrupts the existing clients.
TEST_F(AudioFailures, DoNotInterruptClientsThatAreAlreadyRecording) {
  const std::array<u32, 2> clock{'plla', 2'400'000};
  ASSERT_EQ(audio
                .command(NodeCommand::set_property, std::array<u32, 3>{'pdm0', kFastClock, sizeof clock},
                         bytes_of(clock))
                .status,
            IoStatus::ok);
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  const std::set<u64> on = powered();
  fail(0, true);
  for (const u32 state : {'runn', 'idle'}) EXPECT_EQ(audio.power('lai ', state), IoStatus::ok);
  EXPECT_EQ(steps.count, 0u);

  fail(~0u, false);
  ASSERT_EQ(audio.power('hpai', 'pwrd'), IoStatus::ok);
  const u32 all_steps = steps.count;
  EXPECT_EQ(machine.board.microphone.clock_frequency(), 2'400'000u);
  EXPECT_GT(sounds_in(100 * soc::kMillisecond), 3u);
  ASSERT_EQ(audio.power('hpai', 'idle'), IoStatus::ok);
  u32 failures = 0;  // failures that prevented the switch to 2.4 MHz
  for (u32 step = 0; step < all_steps; ++step) {
    SCOPED_TRACE(testing::Message() << "step " << step << " of " << all_steps);
    fail(step, false);
    const bool is_better = audio.power('hpai', 'pwrd') == IoStatus::ok;
    EXPECT_EQ(machine.board.microphone.clock_frequency(), is_better ? 2'400'000u : 960'000u);
    failures += !is_better;
    EXPECT_GT(sounds_in(100 * soc::kMillisecond), 3u);
    ignore(audio.power('hpai', 'idle'));
    EXPECT_EQ(machine.board.microphone.clock_frequency(), 960'000u);
    EXPECT_GT(sounds_in(100 * soc::kMillisecond), 3u);
    EXPECT_EQ(powered(), on);
  }
  EXPECT_GE(failures, 16u);
}

// When the host falls asleep, the crystal stops, and the microphone's clock must use another source. If it cannot be
// switched, the microphone is silent until a further attempt succeeds.
TEST_F(AudioFailures, DoNotSilenceTheMicrophonePermanently) {
  const soc::Microphone& microphone = machine.board.microphone;
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  for (u32 step = 0; step < 6; ++step) {
    SCOPED_TRACE(testing::Message() << "step " << step);
    fail(step, true);
    machine.driver.stop();
    machine.session.run_for(150 * soc::kMillisecond);
    fail(~0u, false);
    machine.session.run_for(soc::kSecond);
    EXPECT_FALSE(microphone.is_clocked_by_crystal());
    EXPECT_EQ(microphone.clock_frequency(), 960'000u);
    machine.driver.start();
    EXPECT_GT(sounds_in(100 * soc::kMillisecond), 3u);
    EXPECT_TRUE(microphone.is_clocked_by_crystal());
  }
}

TEST_F(AudioFailures, InHapticsLeaveNothingSwitchedOn) {
  load_haptics();
  tap();
  fail(~0u, false);
  tap();
  const u32 all_steps = steps.count;
  ASSERT_GE(all_steps, 14u);
  for (const bool for_good : {false, true})
    for (u32 step = 0; step < all_steps; ++step) {
      SCOPED_TRACE(testing::Message()
                   << "step " << step << " of " << all_steps << (for_good ? " for good" : ""));
      fail(step, for_good);
      ignore(haptics.power('pwrd'));
      ignore(haptics.tap(0));
      machine.session.run_for(30 * soc::kMillisecond);
      ignore(haptics.power('idle'));
      if (!for_good) {
        EXPECT_EQ(powered(), std::set<u64>{});
      }
      recover();
      tap();
    }
}

// Clients start and stop, and the host sleeps and wakes, while parts of the hardware fail and work again.
TEST_F(AudioFailures, EveryClientWorksOnceTheHardwareRecovers) {
  constexpr u32 kChains[] = {'aph ', 'aphd', 'apa ', 'aohp', 'lpai', 'lai ', 'lgai', 'aprv', 'hpai'},
                kStates[] = {'idle', 'pw0 ', 'pw1 ', 'pwrd', 'runn'};
  constexpr int kRounds = 8, kRequests = 40;
  soc::HubBoard& board = machine.board;
  bool* const faults[] = {&board.microphone.is_stuck, &board.amplifier.is_stuck,
                          &board.audio_processor.has_stuck_units, &board.audio_processor.has_stuck_fifos};
  host::HubService& exposure = machine.driver.service("bev-envsense");
  load_haptics();
  ASSERT_EQ(exposure.set(kExposureConfiguration, ExposureConfiguration{.period = 400, .duration = 150}),
            IoStatus::ok);
  std::mt19937 random(1);
  const auto pick = [&](auto& from) { return from[random() % std::size(from)]; };
  for (int round = 0; round < kRounds; ++round) {
    SCOPED_TRACE(testing::Message() << "round " << round);
    for (int request = 0; request < kRequests; ++request) {
      switch (random() % 10) {
        case 0: ignore(haptics.tap(0)); break;
        case 1: exposure.command(random() % 2 ? kStartMeasuring : kStopMeasuring); break;
        case 2: sleep(); break;
        case 3: fail(random() % 60, random() % 2); break;
        case 4: *pick(faults) ^= true; break;
        default: ignore(audio.power(pick(kChains), pick(kStates)));
      }
      machine.session.run_for(random() % 40 * soc::kMillisecond);
    }
    fail(~0u, false);
    for (bool* const fault : faults) *fault = false;
    exposure.command(kStopMeasuring);
    for (const u32 chain : kChains) ignore(audio.power(chain, 'idle'));
    const auto is_off = [&] {
      return powered().empty() && !board.amplifier.is_playing(0) && !board.amplifier.is_playing(1);
    };
    EXPECT_TRUE(machine.session.run_until(is_off, 61 * soc::kSecond)) << "without being asked";
    for (const u32 chain : kChains)
      for (const u32 state : {'pwrd', 'idle'}) EXPECT_EQ(audio.power(chain, state), IoStatus::ok);
    tap();
    EXPECT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
    EXPECT_GT(sounds_in(100 * soc::kMillisecond), 3u);
    EXPECT_EQ(audio.power('lpai', 'idle'), IoStatus::ok);
  }
}
}  // namespace
