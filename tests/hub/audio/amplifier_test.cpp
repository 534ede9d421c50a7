// needs: images/hubfw
// The amplifier on its bus: stored waveforms, factory calibration, and behaviour when it does not answer.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>

#include "common/reader.h"
#include "host/hub/haptics.h"
#include "host/hub/machine.h"
#include "hub/audio/graph/state.h"
#include "hub/haptics/protocol.h"

namespace {
constexpr u32 kTop = 0x1D, kBoost = 2;
enum Register : u32 {
  kGlobalEnable = 0x400,
  kBoostBypass = 0x2000,
  kBoostDiscontinuousMode = 0x240C,
  kBoostErrorFilter = 0x2440,
  kChannels = 0x4400,
  kHallSensor = 0x780C,
  kProtection = 0x8464,
  kSequenceStart = 0xC004,
  kTrigger = 0xC018,
  kSequenceMemory = 0x1000'0500,
  kWaveformMemory = 0x1000'1000
};
enum Property : u32 { kReady = 200, kBusReady, kLowPower, kState, kIndex, kDump = 210, kHallRecord = 300 };

struct UnresponsiveAmplifier : testing::Test {
  struct Booted : host::HubMachine {
    Booted() {
      session.boot();
      driver.start();
    }
  };
  void connect() {
    ASSERT_EQ(machine.controller.connect(), IoStatus::ok);
    machine.session.run_for(20 * soc::kMillisecond);
    ASSERT_EQ(haptics.load_firmware(host::audio_processor_firmware()), IoStatus::ok);
    ASSERT_EQ(haptics.load_waveform(0, host::tap_waveform(150, 2)), IoStatus::ok);
  }

  u32 number(u32 node, u32 property) { return Reader(audio.property(node, property).data).read<u32>(); }
  template <typename T>
  IoStatus set(u32 property, const T& value, u32 node = 'l92a') {
    return audio.set(node, property, bytes_of(value));
  }
  // Reads registers of the amplifier through the audio service, as the host does.
  std::vector<u32> read(u32 first, u32 count) {
    const struct [[gnu::packed]] {
      RegisterAccess access{.node = 'l92a', .address_size = 4};
      u32 address, size;
    } request{.address = first, .size = static_cast<u32>(sizeof(u32)) * count};
    const host::HubAnswer answer = audio.command(NodeCommand::access_register, {}, bytes_of(request), 8192);
    EXPECT_EQ(answer.status, IoStatus::ok);
    std::vector<u32> words(count);
    for (Reader reader(answer.data); u32 & word : words) word = reader.read<u32>();
    return words;
  }
  void run(soc::Time duration) { machine.session.run_for(duration); }
  IoStatus shut_down() {
    const u32 words[] = {kShutdownEventId, 1};
    const u8 mode = 1;
    return audio.command(NodeCommand::handle_event, words, bytes_of(mode)).status;
  }

  bool is_on() const { return chip.get(kGlobalEnable) & kBoost || chip.get(kChannels); }
  bool can_tap() {
    const u64 before = machine.board.motor.pulses.size();
    if (haptics.power('pwrd') != IoStatus::ok || haptics.tap(0) != IoStatus::ok) return false;
    run(50 * soc::kMillisecond);
    return haptics.power('idle') == IoStatus::ok && machine.board.motor.pulses.size() == before + 1 &&
           !is_on();
  }

  Booted machine;
  host::HubAudio audio{machine.driver};
  host::HubHaptics haptics{machine.driver};
  soc::Cs35l92& chip = machine.board.amplifier;
};

struct Amplifier : UnresponsiveAmplifier {
  Amplifier() { connect(); }
};

// If there is silence between the repeats, each repeat of the waveform has its own header in the amplifier's memory.
TEST_F(Amplifier, StoredWaveformCanBeReadBack) {
  const std::vector<s16> samples = host::tap_waveform(200, 3);
  const WaveformHeader header{.descriptor = {.type = 'PCM ', .version = WaveformHeader::kVersion, .id = 0},
                              .rate = 48'000,
                              .sample_bits = 16,
                              .repeats = 2,
                              .silence_before = 0,
                              .silence_between = 100,
                              .size = static_cast<u16>(2 * samples.size())};
  ASSERT_EQ(haptics.load('lpeM', host::join(bytes_of(header), std::as_bytes(std::span(samples)))),
            IoStatus::ok);
  run(soc::kSecond);
  ASSERT_EQ(number('l92a', kState), 4u);
  const u32 sound = static_cast<u32>(samples.size() - 1) << 16 | 1 << 4, source = 0x1028u << 16 | 15 << 8,
            silence = 99 << 16 | 1 << 4 | 2;
  std::vector<u32> expected{sound, source, silence, 0, sound, source, silence, 0, sound | 1, source};
  for (u64 i = 0; i < samples.size(); i += 2)
    expected.push_back(static_cast<u16>(samples[i]) | static_cast<u32>(samples[i + 1]) << 16);
  EXPECT_EQ(read(kWaveformMemory, static_cast<u32>(expected.size())), expected);

  EXPECT_EQ(haptics.load_waveform(0, std::vector<s16>(3073, 7), 'lpeM'), IoStatus::no_memory);
  run(soc::kSecond);
  EXPECT_EQ(read(kWaveformMemory, 1)[0], sound);
  EXPECT_EQ(haptics.load_waveform(0, std::vector<s16>(3060, 7), 'lpeM'), IoStatus::ok) << "in its place";
  run(soc::kSecond);
  EXPECT_EQ(read(kWaveformMemory, 1)[0], 3059u << 16 | 1 << 4 | 1);
}

// A waveform that the host loads while the amplifier does not answer is lost; later waveforms are stored.
TEST_F(Amplifier, StoresNewWaveformsAfterACommunicationFailure) {
  enum State : u32 { kWriting = 2, kDone = 4 };
  const std::vector<s16> samples = host::tap_waveform(200, 3);
  ASSERT_EQ(haptics.load_waveform(0, samples, 'lpeM'), IoStatus::ok);
  run(10 * soc::kMillisecond);
  EXPECT_EQ(number('l92a', kState), kWriting);
  EXPECT_EQ(haptics.load_waveform(0, samples, 'lpeM'), IoStatus::locked) << "while it is written";
  chip.is_stuck = true;
  run(soc::kSecond);
  EXPECT_EQ(number('l92a', kState), kWriting) << "where it has failed";
  chip.is_stuck = false;
  ASSERT_EQ(haptics.load_waveform(0, samples, 'lpeM'), IoStatus::ok);
  run(soc::kSecond);
  EXPECT_EQ(number('l92a', kState), kDone);
  EXPECT_EQ(read(kWaveformMemory, 1)[0], static_cast<u32>(samples.size() - 1) << 16 | 1 << 4 | 1);
  machine.driver.stop();
  run(10 * soc::kMillisecond);
  EXPECT_EQ(chip.get(kGlobalEnable), 0u) << "nobody needs it any more";
}

// The amplifier stores two sequences: the first runs whenever it is switched on, the second when a pin triggers it.
TEST_F(Amplifier, RunsStoredSequences) {
  std::array<u8, 592> hall{};
  hall[31] = 0x12;
  hall[33] = 0x34;
  hall[571] = 2;
  hall[572] = 5;
  const u32 tag = 'vibe';
  std::memcpy(hall.data(), &tag, sizeof tag);
  const auto finish = [&](u8 version) {
    hall[4] = version;
    u16 sum = 0;
    for (u64 i = 0; i < 590; ++i) sum = static_cast<u16>(sum - hall[i]);
    std::memcpy(&hall[590], &sum, sizeof sum);
  };
  finish(6);
  EXPECT_EQ(set(kHallRecord, hall), IoStatus::bad_argument);
  finish(5);
  ++hall[100];
  EXPECT_EQ(set(kHallRecord, hall), IoStatus::bad_argument);
  --hall[100];
  EXPECT_EQ(set(kHallRecord, hall), IoStatus::ok);
  EXPECT_EQ(chip.get(kHallSensor), 0x1234'0502u);

  std::vector<u32> words(23);
  for (u32 i = 0; i < words.size(); ++i) words[i] = 0x0101'0101 * i;
  ASSERT_EQ(haptics.load_sequence(0, words, 1), IoStatus::ok) << "but nobody knows this version";
  run(100 * soc::kMillisecond);
  EXPECT_EQ(number('l92a', kState), 0u);
  ASSERT_EQ(haptics.load_sequence(0, words), IoStatus::ok);
  ASSERT_EQ(haptics.load_sequence(1, std::span(words).first(3)), IoStatus::ok);
  run(soc::kSecond);
  EXPECT_EQ(number('l92a', kState), 4u);
  EXPECT_EQ(number('l92a', kIndex), 0x1'0001u);
  EXPECT_EQ(read(kSequenceMemory, 23), words);
  EXPECT_EQ(read(0x1000'00C0, 3), std::vector(words.begin(), words.begin() + 3));
  EXPECT_EQ(chip.get(kSequenceStart), 0x140u);
  EXPECT_EQ(chip.get(kTrigger), 0x30u | 1 << 19 | 1 << 20 | 0x40 << 22);
  EXPECT_EQ(chip.run_sequence_count(), 1u);
  EXPECT_TRUE(machine.session.syslog.has_line("CS35L92::_configureAmpTop Amptop Config Complete"));
  EXPECT_TRUE(can_tap());

  // Before the host sleeps, the amplifier is switched off. It loses its factory data and gets it again when the host
  // wakes.
  machine.driver.stop();
  run(10 * soc::kMillisecond);
  EXPECT_EQ(chip.get(kGlobalEnable), 0u);
  chip.is_sequence_stuck = true;
  machine.driver.start();
  run(10 * soc::kMillisecond);
  EXPECT_EQ(chip.get(kGlobalEnable), 0u);
  EXPECT_EQ(haptics.power('pwrd'), IoStatus::no_mapping);
  EXPECT_FALSE(is_on());
  chip.is_sequence_stuck = false;
  EXPECT_TRUE(can_tap());
  EXPECT_EQ(chip.get(kGlobalEnable), kTop | 1 << 5) << "held for the host again";
}

// The driver tries each access five times, and the bus repeats each try once. No failure may leave anything switched
// on.
TEST_F(Amplifier, RecoversFromAFailureInAnyStep) {
  constexpr u32 kOneTry = 1, kAllTries = 10, kForGood = 1'000'000;
  const auto count_accesses = [&](u32 state) {
    const u32 before = chip.access_count();
    EXPECT_EQ(haptics.power(state), IoStatus::ok);
    return chip.access_count() - before;
  };
  const struct {
    u32 from, to, accesses;
  } kWays[] = {{'idle', 'pwrd', count_accesses('pwrd')}, {'pwrd', 'idle', count_accesses('idle')}};
  for (const auto& [from, to, accesses] : kWays) {
    EXPECT_GE(accesses, 3u);
    for (u32 step = 0; step < accesses; ++step)
      for (const u32 count : {kOneTry, kAllTries, kForGood}) {
        SCOPED_TRACE(testing::Message() << "access " << step << " to " << FourCharacterText(to).text
                                        << " fails " << count << " times");
        ASSERT_EQ(haptics.power(from), IoStatus::ok);
        chip.refuse_accesses(step, count);
        const bool arrives = count == kOneTry;
        EXPECT_EQ(haptics.power(to) == IoStatus::ok, arrives);
        EXPECT_EQ(number('aohp', kChainState), arrives ? to : 'idle');
        chip.refuse_accesses(0, 0);
        if (arrives) {
          ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
        }
        run(200 * soc::kMillisecond);
        EXPECT_FALSE(is_on());
      }
  }
  EXPECT_TRUE(can_tap());
}

// A device holds the clock line low, which blocks the bus.
TEST_F(Amplifier, RecoversAfterItsBusHung) {
  for (const u32 before : {'idle', 'pwrd'}) {
    ASSERT_EQ(haptics.power(before), IoStatus::ok);
    machine.board.command_bus.hold_clock_low(true);
    EXPECT_NE(haptics.power(before == 'idle' ? 'pwrd' : 'idle'), IoStatus::ok);
    EXPECT_EQ(number('aohp', kChainState), 'idle');
    machine.board.command_bus.hold_clock_low(false);
    run(soc::kSecond);
    EXPECT_FALSE(is_on());
    EXPECT_TRUE(can_tap());
  }
}

TEST_F(Amplifier, DoesNotDisturbRecordingsWhenItsBusHangs) {
  host::HubAudio listener(machine.driver);
  ASSERT_EQ(listener.power('lpai', 'runn'), IoStatus::ok);
  run(100 * soc::kMillisecond);
  machine.board.command_bus.hold_clock_low(true);
  for (int i = 0; i < 5; ++i) {
    EXPECT_NE(haptics.power('pwrd'), IoStatus::ok);
    run(i * 30 * soc::kMillisecond);
  }
  run(soc::kSecond);
  EXPECT_EQ(machine.board.microphone.lost_bytes(), 0u);
  ASSERT_FALSE(listener.sounds.empty());
  EXPECT_GT(listener.sounds.back().stream.position, 40'000u);
}

TEST_F(Amplifier, RegisterDumpDoesNotDisturbHaptics) {
  constexpr u32 kRoom = 2000;
  ASSERT_EQ(haptics.load_waveform(1, host::tap_waveform(150, 15)), IoStatus::ok);
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(1), IoStatus::ok);
  run(20 * soc::kMillisecond);
  EXPECT_EQ(audio.property('am2 ', kDump, kRoom).data.size(), 1963u);
  run(soc::kSecond);
  ASSERT_EQ(machine.board.motor.pulses.size(), 1u);
  const auto& pulse = machine.board.motor.pulses[0];
  EXPECT_NEAR(static_cast<double>(pulse.end - pulse.start) / soc::kMillisecond, 99, 0.5);
}

// An event that the amplifier raises while it does not answer is handled later.
TEST_F(Amplifier, EventsRaisedWhileItDoesNotAnswerAreHandledLater) {
  constexpr u32 kOvervoltage = 1 << 16;
  chip.is_stuck = true;
  chip.raise(kOvervoltage);
  run(50 * soc::kMillisecond);
  chip.is_stuck = false;
  EXPECT_TRUE(can_tap());
  EXPECT_EQ(chip.events(), 0u);
  chip.raise(kOvervoltage);
  run(50 * soc::kMillisecond);
  EXPECT_EQ(chip.events(), 0u);
}

TEST_F(Amplifier, ClearsAFaultOfItsBoostConverterOnceItAnswersAgain) {
  constexpr u32 kBoostFailed = 1 << 21;
  for (const u32 state : {'idle', 'pwrd'})
    for (u32 step = 0; step < 12; ++step) {
      SCOPED_TRACE(testing::Message() << FourCharacterText(state).text << " " << step);
      ASSERT_EQ(haptics.power(state), IoStatus::ok);
      chip.refuse_accesses(step, 10);
      chip.raise(kBoostFailed);
      run(soc::kSecond);
      chip.refuse_accesses(0, 0);
      EXPECT_TRUE(can_tap());
    }
}

// If a second event follows before the first is handled, the interrupt line changes only once for both.
TEST_F(Amplifier, HandlesTwoEventsInQuickSuccession) {
  constexpr u32 kOvervoltage = 1 << 16, kUndervoltage = 1 << 18;
  for (soc::Time between = 0; between < soc::kMillisecond; between += soc::kMillisecond / 50) {
    chip.raise(kOvervoltage);
    run(between);
    chip.raise(kUndervoltage);
    run(5 * soc::kMillisecond);
    ASSERT_EQ(chip.events(), 0u) << between;
  }
}

TEST_F(UnresponsiveAmplifier, WorksOnceItResponds) {
  chip.is_stuck = true;
  connect();
  EXPECT_EQ(number('l92a', kReady), 0u);
  EXPECT_EQ(number('l92a', kBusReady), 1u);
  EXPECT_EQ(haptics.power('pwrd'), IoStatus::not_ready);
  chip.is_stuck = false;
  EXPECT_TRUE(can_tap());
  EXPECT_EQ(number('l92a', kReady), 1u);
}

TEST_F(UnresponsiveAmplifier, WorksOnceItsClockRuns) {
  chip.has_clock = false;
  connect();
  EXPECT_EQ(number('l92a', kReady), 1u);
  EXPECT_EQ(haptics.power('pwrd'), IoStatus::not_ready);
  chip.has_clock = true;
  EXPECT_TRUE(can_tap());
}

// The system management controller does not release the amplifier's reset at first.
TEST_F(UnresponsiveAmplifier, WorksOnceItsResetIsReleased) {
  constexpr u32 kResetKey = 'gP23';
  const host::HubMessageData value = machine.controller.keys.extract(kResetKey).mapped();
  connect();
  run(soc::kSecond);
  EXPECT_EQ(std::ranges::count(machine.controller.requested_keys, kResetKey), 7) << "then it gives up";
  EXPECT_EQ(haptics.power('pwrd'), IoStatus::not_ready);
  machine.controller.keys[kResetKey] = value;
  run(soc::kSecond);
  EXPECT_TRUE(can_tap());
}

// Selects the alternative settings of the boost converter and of the brown-out protection.
struct [[gnu::packed]] VariantRecord {
  u32 tag = 'zand';
  u8 version = 1, selection = 1;
  u16 unused = 0, sum = 0;
  VariantRecord() {
    for (const std::byte byte : bytes_of(*this).first(8))
      sum = static_cast<u16>(sum - std::to_integer<u16>(byte));
  }
};

TEST_F(Amplifier, UsesItsCalibration) {
  const std::array<u32, 5> boost{1, 2, 3, 4, 5}, variant_boost{6, 7, 8, 9, 10};
  const std::array<u32, 3> protection{11, 12, 13}, variant_protection{14, 15, 16};
  VariantRecord variant;
  const auto values = [&](std::initializer_list<u32> registers) {
    std::vector<u32> found;
    for (const u32 number : registers) found.push_back(chip.get(number));
    return found;
  };
  const auto boost_values = [&] { return values({0x2418, 0x241C, 0x2440, 0x2410, 0x240C}); };
  const auto protection_values = [&] { return values({0x8464, 0x8468, 0x8480}); };
  const std::vector<u32> built_in{0x0301'0010, 0x03A1'2910, 0, 0x0063'0005, 0x0071'0030};

  EXPECT_EQ(boost_values(), built_in);
  EXPECT_EQ(set(308, variant), IoStatus::no_mapping) << "its own values are not known yet";
  EXPECT_EQ(set(308, boost[0]), IoStatus::bad_argument) << "too short";
  EXPECT_EQ(set(306, variant_boost), IoStatus::ok);
  EXPECT_EQ(set(307, variant_protection), IoStatus::ok);
  EXPECT_EQ(protection_values(), std::vector<u32>(3));
  ++variant.unused;
  EXPECT_EQ(set(308, variant), IoStatus::bad_argument);
  --variant.unused;
  EXPECT_EQ(set(308, variant), IoStatus::ok);
  EXPECT_EQ(protection_values(), (std::vector<u32>{14, 15, 16}));
  EXPECT_EQ(boost_values(), built_in);

  EXPECT_EQ(set(304, protection), IoStatus::bad_argument) << "too short";
  EXPECT_EQ(set(304, boost), IoStatus::ok);
  EXPECT_EQ(boost_values(), (std::vector<u32>{1, 2, 3, 4, 5}));
  EXPECT_EQ(protection_values(), (std::vector<u32>{14, 15, 16}));
  EXPECT_EQ(set(305, protection), IoStatus::ok);
  EXPECT_EQ(protection_values(), (std::vector<u32>{11, 12, 13}));
  EXPECT_EQ(number('l92a', 305), 11u);
}

// The host sends the calibration before the amplifier has started. Later, the amplifier is reset while the host sleeps.
// The settings of its brown-out protection are either sent directly, or selected by the variant record.
struct CalibrationThatArrivedEarly : UnresponsiveAmplifier, testing::WithParamInterface<bool> {};
TEST_P(CalibrationThatArrivedEarly, IsUsedAfterEachStartOfTheAmplifier) {
  const std::array<u32, 3> protection{11, 12, 13};
  if (GetParam()) {
    ASSERT_EQ(set(306, std::array<u32, 5>{}), IoStatus::ok);
    ASSERT_EQ(set(307, protection), IoStatus::ok);
    ASSERT_EQ(set(308, VariantRecord{}), IoStatus::ok);
  } else {
    ASSERT_EQ(set(305, protection), IoStatus::ok);
  }
  connect();
  EXPECT_EQ(chip.get(kProtection), protection[0]);
  machine.driver.stop();
  run(10 * soc::kMillisecond);
  chip.set_reset_released(false);
  machine.controller.report(kControllerReady);
  run(soc::kSecond);
  machine.driver.start();
  run(10 * soc::kMillisecond);
  EXPECT_EQ(chip.get(kProtection), protection[0]);
}
INSTANTIATE_TEST_SUITE_P(Variant, CalibrationThatArrivedEarly, testing::Bool());

// After a short power loss, the amplifier drives the haptic motor again, with its calibration and stored waveforms.
TEST_F(Amplifier, IsConfiguredAgainAfterItsRestart) {
  constexpr u32 kOvervoltage = 1 << 16;
  const std::array<u32, 3> protection{11, 12, 13};
  ASSERT_EQ(set(305, protection), IoStatus::ok);
  ASSERT_EQ(haptics.load_waveform(0, host::tap_waveform(200, 3), 'lpeM'), IoStatus::ok);
  run(soc::kSecond);
  const u32 header = read(kWaveformMemory, 1)[0];
  ASSERT_TRUE(can_tap());
  const u32 boost = chip.get(0x2418), bypass = chip.get(kBoostBypass);
  for (const bool is_playing : {false, true}) {
    if (is_playing) {
      ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
    }
    chip.reset();
    if (is_playing) {
      ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
    }
    EXPECT_TRUE(can_tap());
    run(soc::kSecond);
    EXPECT_EQ(chip.get(0x8464), protection[0]);
    EXPECT_EQ(chip.get(0x2418), boost);
    EXPECT_EQ(chip.get(kBoostBypass), bypass);
    EXPECT_EQ(read(kWaveformMemory, 1)[0], header);
    chip.raise(kOvervoltage);
    run(50 * soc::kMillisecond);
    EXPECT_EQ(chip.events(), 0u);
  }
}

// After a short power loss, the amplifier's clock does not start again at first.
TEST_F(Amplifier, CanBeSwitchedOffWithoutItsClock) {
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  chip.reset();
  chip.has_clock = false;
  machine.controller.report(kControllerReady);
  run(100 * soc::kMillisecond);
  EXPECT_EQ(haptics.power('idle'), IoStatus::ok);
  EXPECT_FALSE(is_on());
  chip.has_clock = true;
  EXPECT_TRUE(can_tap());
}

// The system management controller can restart on its own, which resets its outputs.
TEST_F(Amplifier, WorksAgainAfterTheSystemManagementControllerRestarts) {
  constexpr u32 kResetKey = 'gP23';
  ASSERT_EQ(haptics.load_waveform(0, host::tap_waveform(200, 3), 'lpeM'), IoStatus::ok);
  ASSERT_EQ(haptics.load_sequence(0, std::vector<u32>(23)), IoStatus::ok);
  run(soc::kSecond);
  const u32 header = read(kWaveformMemory, 1)[0];
  const auto restart = [&] {
    chip.set_reset_released(false);
    run(20 * soc::kMillisecond);
    machine.controller.report(kControllerReady);
    run(soc::kSecond);
  };
  for (const char* const state : {"idle", "playing"}) {
    SCOPED_TRACE(state);
    const bool is_playing = state[0] == 'p';
    ASSERT_EQ(haptics.power(is_playing ? 'pwrd' : 'idle'), IoStatus::ok);
    restart();
    EXPECT_EQ(chip.get(kWaveformMemory), header) << "without a request";
    if (!is_playing) {
      EXPECT_EQ(chip.run_sequence_count(), 1u) << "only after it was stored again";
    }
    EXPECT_EQ(haptics.power('idle'), IoStatus::ok);
    EXPECT_TRUE(can_tap());
  }
  const host::HubMessageData value = machine.controller.keys.extract(kResetKey).mapped();
  restart();
  machine.controller.keys[kResetKey] = value;
  EXPECT_FALSE(can_tap());
  run(soc::kSecond);
  EXPECT_TRUE(can_tap()) << "the first request asked the controller again";
}

// While the host is awake, it can trigger the amplifier directly.
TEST_F(Amplifier, IsOnForAnAwakeHostOnceItAnswers) {
  machine.driver.stop();
  run(10 * soc::kMillisecond);
  EXPECT_EQ(chip.get(kGlobalEnable), 0u);
  chip.is_stuck = true;
  machine.driver.start();
  run(10 * soc::kMillisecond);
  chip.is_stuck = false;
  run(soc::kSecond);
  EXPECT_EQ(chip.get(kGlobalEnable), kTop);
  EXPECT_EQ(chip.get(kBoostBypass), 1u);
}

// The system management controller restarts while the amplifier is on. The amplifier does not answer at first.
TEST_F(Amplifier, IsConfiguredAgainOnceItAnswers) {
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  chip.set_reset_released(false);
  chip.is_stuck = true;
  machine.controller.report(kControllerReady);
  run(50 * soc::kMillisecond);
  chip.is_stuck = false;
  run(soc::kSecond);
  EXPECT_TRUE(can_tap());
}

// While the amplifier is configured, it restarts again, or its boost converter fails. Before, an attempt to configure it
// can have failed.
TEST_F(Amplifier, WorksAfterARestartOrFaultDuringItsConfiguration) {
  constexpr u32 kBoostFailed = 1 << 21, kPowerSupply = 0x428;
  constexpr soc::Time kMaxTime = 15 * soc::kMillisecond;
  const auto restart = [&](bool answers, soc::Time duration) {
    chip.is_stuck = !answers;
    chip.set_reset_released(false);
    machine.controller.report(kControllerReady);
    run(duration);
  };
  ASSERT_EQ(audio.power('apa ', 'pw1 '), IoStatus::ok);
  for (const auto& [has_failed, restarts] : {std::pair(false, true), {true, true}, {false, false}})
    for (soc::Time moment = soc::kMillisecond; moment < kMaxTime; moment += kMaxTime / 60) {
      SCOPED_TRACE(testing::Message() << (has_failed ? "after a failed attempt, " : "")
                                      << (restarts ? "restart at " : "fault at ") << moment);
      if (has_failed) restart(false, 10 * soc::kMillisecond);
      restart(true, moment);
      restarts ? chip.reset() : chip.raise(kBoostFailed);
      run(50 * soc::kMillisecond);
      ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
      EXPECT_TRUE(chip.is_playing(1));
      EXPECT_NE(chip.get(kPowerSupply), 0u);
      ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
    }
}

// The driver usually configures the amplifier shortly after its reset. A request in the meantime does this earlier.
TEST_F(Amplifier, PlaysWithoutInterruptionWhenRequestedDuringItsReset) {
  constexpr soc::Time kMaxTime = 2 * soc::kMillisecond;
  const auto is_interrupted = [&] { return !chip.is_playing(1); };
  for (soc::Time moment = kMaxTime / 10; moment < kMaxTime; moment += kMaxTime / 10) {
    chip.set_reset_released(false);
    machine.controller.report(kControllerReady);
    run(moment);
    ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok) << moment;
    EXPECT_FALSE(machine.session.run_until(is_interrupted, 20 * soc::kMillisecond)) << moment;
    ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
  }
}

// The system management controller refuses to release the amplifier's reset, then restarts and releases it. The first
// request must not be repeated, because this would reset the playing amplifier.
TEST_F(Amplifier, PlaysWithoutInterruptionAfterTheControllerRestartedTwice) {
  constexpr u32 kResetKey = 'gP23';
  const host::HubMessageData value = machine.controller.keys.extract(kResetKey).mapped();
  chip.set_reset_released(false);
  machine.controller.report(kControllerReady);
  run(10 * soc::kMillisecond);
  machine.controller.keys[kResetKey] = value;
  machine.controller.report(kControllerReady);
  run(10 * soc::kMillisecond);
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  EXPECT_FALSE(machine.session.run_until([&] { return !chip.is_playing(1); }, 200 * soc::kMillisecond));
}

// The speaker uses the amplifier's first channel, and the haptic feedback uses both channels.
TEST_F(Amplifier, StaysOnWhileAnyClientNeedsIt) {
  constexpr u32 kPort = 0x4101, kFirst = 0x02, kSecond = 0xC4;
  constexpr soc::Time kBoostTime = 2800 * soc::kMicrosecond;
  ASSERT_EQ(audio.power('apa ', 'pw1 '), IoStatus::ok);
  EXPECT_EQ(chip.get(kChannels), kPort | kFirst);
  const soc::Time boosted = machine.chip.now();
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  EXPECT_GE(machine.chip.now() - boosted, kBoostTime / 2) << "it is not ready at once";
  EXPECT_EQ(chip.get(kChannels), kPort | kFirst | kSecond);
  ASSERT_EQ(audio.power('apa ', 'idle'), IoStatus::ok);
  EXPECT_EQ(chip.get(kChannels), kPort | kFirst | kSecond);
  ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
  EXPECT_FALSE(is_on());
}

// Only the first two accesses succeed; they belong to the boost converter's bypass. The others are repeated later.
TEST_F(Amplifier, SwitchesItsBypassOffFirstWhenTheHostFallsAsleep) {
  constexpr u32 kAccessesForBypass = 2, kForGood = 1'000'000;
  chip.refuse_accesses(kAccessesForBypass, kForGood);
  machine.driver.stop();
  run(10 * soc::kMillisecond);
  EXPECT_EQ(chip.get(kBoostBypass), 0u);
  EXPECT_EQ(chip.get(kGlobalEnable), kTop);
  chip.refuse_accesses(0, 0);
  run(soc::kSecond);
  EXPECT_EQ(chip.get(kGlobalEnable), 0u);
}

// After a tap, the haptics manager switches the amplifier off while the host sleeps. When only the channels are off,
// the amplifier stops answering for a while.
TEST_F(Amplifier, SwitchesItsBoostOffBeforeTheBypassEvenInARetry) {
  const PlayAssetRequest tap{.client = kHapticsHost, .gains = {1 << 16, 0}, .assets = {0, kNoAsset}};
  ASSERT_EQ(machine.driver.service("bev-haptics-manager").command(kPlayAsset, bytes_of(tap)).status,
            IoStatus::ok);
  machine.driver.stop();
  ASSERT_TRUE(machine.session.run_until([&] { return chip.get(kChannels) != 0; }, soc::kSecond));
  ASSERT_TRUE(machine.session.run_until([&] { return chip.get(kChannels) == 0; }, soc::kSecond));
  chip.is_stuck = true;
  run(50 * soc::kMillisecond);
  EXPECT_TRUE(is_on());
  chip.is_stuck = false;
  chip.before_change = [&] { EXPECT_TRUE(chip.get(kBoostBypass) || !is_on()); };
  run(soc::kSecond);
  EXPECT_EQ(chip.get(kGlobalEnable), 0u);
  EXPECT_EQ(chip.get(kBoostBypass), 0u);
}

// At the system's shutdown, the host requests the amplifier's low-power mode. From then on, only the amplifier's pins
// can start its stored waveforms. If the request fails, the host repeats it.
TEST_F(Amplifier, RefusesToPowerOnAfterTheHostShutsDown) {
  constexpr u32 kAllTries = 10, kPinInputs = 0x1400;
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  chip.refuse_accesses(1, kAllTries);
  EXPECT_NE(shut_down(), IoStatus::ok);
  EXPECT_EQ(shut_down(), IoStatus::ok);
  EXPECT_FALSE(is_on());
  EXPECT_EQ(chip.get(kPinInputs), 0x11u);
  EXPECT_EQ(set(kLowPower, u32{0}), IoStatus::ok) << "but nothing changes";
  EXPECT_EQ(number('l92a', kLowPower), 1u);
  EXPECT_EQ(haptics.power('idle'), IoStatus::ok);
  EXPECT_EQ(haptics.power('pwrd'), IoStatus::not_ready);

  // The host wakes again and repeats the request. The amplifier has restarted after a short power loss, and is switched
  // off again.
  machine.driver.stop();
  machine.driver.start();
  run(10 * soc::kMillisecond);
  chip.reset();
  chip.before_change = [&] { EXPECT_EQ(chip.get(kBoostBypass), 0u); };
  EXPECT_EQ(shut_down(), IoStatus::ok);
  EXPECT_EQ(chip.get(kGlobalEnable), 0u);
}

// The amplifier answers for the first time when the host requests its low-power mode.
TEST_F(UnresponsiveAmplifier, IsNotPoweredOnByTheShutdown) {
  chip.is_stuck = true;
  connect();
  chip.is_stuck = false;
  chip.before_change = [&] { EXPECT_EQ(chip.get(kBoostBypass), 0u); };
  EXPECT_EQ(shut_down(), IoStatus::ok);
  EXPECT_EQ(chip.get(kGlobalEnable), 0u);
}

// The host loads a waveform for the time after the shutdown, and requests the shutdown immediately afterwards.
TEST_F(Amplifier, StoresAWaveformCompletelyBeforeTheShutdown) {
  constexpr u32 kHeaderSize = 8, kWordCount = 200;
  ASSERT_EQ(haptics.load_waveform(0, std::vector<s16>(2 * kWordCount, 7), 'lpeM'), IoStatus::ok);
  EXPECT_EQ(shut_down(), IoStatus::ok);
  EXPECT_EQ(chip.get(kGlobalEnable), 0u);
  EXPECT_EQ(read(kWaveformMemory + kHeaderSize, kWordCount), std::vector<u32>(kWordCount, 0x0007'0007));
}

// Clients can request a state by a property of the node instead of through the audio graph.
TEST_F(Amplifier, UsesTheHighestPowerStateThatAnyClientRequests) {
  struct StateRequest {
    u16 state, client;
  };
  constexpr u32 kRequestState = 201;
  const auto request_state = [&](u16 state, u16 client) {
    return set(kRequestState, StateRequest{state, client}, 'am2 ');
  };
  EXPECT_EQ(request_state(2, 0), IoStatus::ok);
  EXPECT_EQ(request_state(1, 1), IoStatus::ok);
  EXPECT_EQ(number('am2 ', kRequestState), 2u);
  EXPECT_EQ(request_state(0, 0), IoStatus::ok);
  EXPECT_EQ(number('am2 ', kRequestState), 1u);
  EXPECT_EQ(chip.get(kChannels), 0x41C5u);
  EXPECT_EQ(request_state(4, 0), IoStatus::bad_argument);
  EXPECT_EQ(number('am2 ', kRequestState), 1u);
  EXPECT_EQ(request_state(0, 0), IoStatus::ok);
  EXPECT_EQ(request_state(0, 1), IoStatus::ok);
  EXPECT_EQ(request_state(3, 5), IoStatus::ok) << "nobody knows this client";
  EXPECT_FALSE(is_on());
}

TEST_F(Amplifier, IsSwitchedOffWhenTheHostResetsItsNode) {
  constexpr u32 kNodeState = 100, kPowered = 111;
  ASSERT_EQ(set(kPowered, u32{1}, 'am1 '), IoStatus::ok);
  EXPECT_TRUE(is_on());
  EXPECT_EQ(set(kNodeState, u32{'idle'}, 'am1 '), IoStatus::ok);
  EXPECT_FALSE(is_on());
}

TEST_F(Amplifier, RefusesInvalidSettings) {
  constexpr u32 kPin = 301, kChannelImage = 302;
  EXPECT_EQ(set(kPin, u32{9}), IoStatus::bad_argument);
  EXPECT_EQ(set(kPin, u32{8}), IoStatus::ok);
  EXPECT_EQ(read(0x1440, 1)[0], 0x80u);
  EXPECT_EQ(number('l92a', kPin), 8u);
  EXPECT_NE(set(kChannelImage, u32{1}), IoStatus::ok);
  EXPECT_EQ(set(kLowPower, u32{0}), IoStatus::ok) << "which it is not in";
  EXPECT_TRUE(can_tap());
  for (const auto& [property, size] : {std::pair(209u, 28u), {u32{kDump}, 1963u}})
    for (const u32 room : {size, size + 1}) {
      const u32 words[] = {'am1 ', property, 0};
      const auto answer = audio.command(NodeCommand::get_property, words, {}, sizeof(u32) + room);
      EXPECT_EQ(Reader(answer.data).read<u32>(), room > size ? size : 0);
    }
}

// Requests and faults follow each other in a random order. When the faults have ended, the amplifier must work again
// with the same settings as after its start.
TEST_F(Amplifier, RecoversFromAnyOrderOfRequestsAndFaults) {
  constexpr u32 kBoostFailed = 1 << 21, kInterruptMask = 0x1094, kPowerSupply = 0x428, kBrownOut = 0x2820;
  constexpr int kRounds = 10, kEvents = 25;
  const auto settings = [&] {
    std::vector<u32> values{chip.get(kGlobalEnable) & kTop};
    for (const u32 number : {u32{kChannels}, u32{kBoostBypass}, kInterruptMask, kPowerSupply, kBrownOut})
      values.push_back(chip.get(number));
    return values;
  };
  const std::vector<u32> expected = settings(), sequence(23);
  std::mt19937 random(2);
  const std::function<void()> events[] = {
      [&] { ignore(haptics.power('pwrd')); },
      [&] { ignore(haptics.power('idle')); },
      [&] { ignore(audio.power('apa ', 'pw1 ')); },
      [&] { ignore(audio.power('apa ', 'idle')); },
      [&] { ignore(haptics.load_sequence(0, sequence)); },
      [&] {
        machine.driver.stop();
        run(20 * soc::kMillisecond);
        machine.driver.start();
      },
      [&] {
        chip.set_reset_released(false);
        machine.controller.report(kControllerReady);
      },
      [&] { chip.reset(); },
      [&] { chip.raise(kBoostFailed); },
      [&] { chip.refuse_accesses(random() % 20, 10); },
      [&] { chip.is_stuck ^= true; },
      [&] { chip.is_sequence_stuck ^= true; },
      [&] { chip.has_clock ^= true; },
  };
  for (int round = 0; round < kRounds; ++round) {
    SCOPED_TRACE(testing::Message() << "round " << round);
    for (int i = 0; i < kEvents; ++i) {
      events[random() % std::size(events)]();
      run(random() % 30 * soc::kMillisecond);
    }
    chip.refuse_accesses(0, 0);
    chip.is_stuck = chip.is_sequence_stuck = false;
    chip.has_clock = true;
    ignore(haptics.power('idle'));
    ignore(audio.power('apa ', 'idle'));
    run(10 * soc::kSecond);
    EXPECT_TRUE(can_tap());
    EXPECT_EQ(settings(), expected);
  }
}

// The log shows each failed call, from the bus access upwards. Hosts that only read severe messages find them, too.
TEST_F(Amplifier, LogsTheCauseOfAFailure) {
  constexpr u32 kAlert = 1;
  chip.is_stuck = machine.board.microphone.is_stuck = true;
  EXPECT_NE(haptics.power('pwrd'), IoStatus::ok);
  EXPECT_NE(audio.power('aph ', 'pwrd'), IoStatus::ok);
  EXPECT_NE(audio.power('lpai', 'runn'), IoStatus::ok);
  for (const char* const text :
       {"exp \"_transferData(kIODirectionOut, &inAddress, ", "exp \"ret\" fail, write_global(",
        "exp \"_enableBoost(true)\" fail, ", "exp \"_enableAmpHW(kAmp12En, true)\" fail, setState(), ln ",
        "exp \"mAmpHandle->setState(mAmpPrewarmEvent)\" fail, ",
        "exp \"_callEventFunction(stateChangeTy, outPending)\" fail, ",
        "exp \"am12.requestStateChange(id, inNewState, outPending)\" fail, ",
        "exp \"an->requestStateChange(getIdentifier(), inNewState, fPending)\" fail, ",
        "exp \"pdm0.requestStateChange(getIdentifier(), inNewState, outPending)\" fail, ",
        "_performStateChange: (lpai) pwrd -> runn Err "}) {
    const auto& lines = machine.session.syslog.lines;
    const auto line =
        std::ranges::find_if(lines, [&](auto& each) { return each.text.find(text) != std::string::npos; });
    ASSERT_NE(line, lines.end()) << text;
    EXPECT_EQ(line->level.severity, kAlert) << text;
  }
}
}  // namespace
