// needs: images/hubfw
// Plays waveforms that the host has loaded, and checks how the motor moves.
#include "host/hub/haptics.h"

#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/audio/graph/state.h"
#include "hub/framework/profile/protocol.h"
#include "hub/framework/services/aggregate_protocol.h"
#include "hub/haptics/protocol.h"

namespace {
using Taps = std::vector<soc::Transducer::Pulse>;

struct Haptics : testing::Test {
  struct Booted : host::HubMachine {
    Booted() {
      session.boot();
      driver.start();
    }
  };
  Haptics() { load_assets(); }
  void load_assets() {
    EXPECT_EQ(machine.controller.connect(), IoStatus::ok);
    machine.session.run_for(20 * soc::kMillisecond);
    EXPECT_EQ(haptics.load_firmware(host::audio_processor_firmware()), IoStatus::ok);
    EXPECT_EQ(haptics.load_waveform(0, host::tap_waveform(150, 2)), IoStatus::ok);
    EXPECT_EQ(haptics.load_waveform(1, host::tap_waveform(150, 15)), IoStatus::ok);
  }
  u32 number(u32 node, u32 property) { return Reader(audio.property(node, property).data).read<u32>(); }
  u32 state() { return number('aohp', kChainState); }

  Booted machine;
  host::HubAudio audio{machine.driver};
  host::HubHaptics haptics{machine.driver};
  soc::Cs35l92& amplifier = machine.board.amplifier;
  Taps& taps = machine.board.motor.pulses;
};

TEST_F(Haptics, ATapIsPlayedOnce) {
  EXPECT_EQ(haptics.tap(0), IoStatus::not_ready);
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  const soc::Time asked = machine.chip.now();
  ASSERT_EQ(haptics.tap(0, 0.5), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(taps.size(), 1u);
  EXPECT_LT(taps[0].start - asked, 2 * soc::kMillisecond);
  EXPECT_NEAR(static_cast<double>(taps[0].end - taps[0].start) / soc::kMillisecond, 13.3, 1);
  EXPECT_NEAR(taps[0].strength, 0.45, 0.05);
  EXPECT_EQ(state(), 'pwrd');
}

TEST_F(Haptics, RejectsRequestsWhoseSizeDoesNotMatchTheirEntries) {
  constexpr u64 kWithOne = 60;
  ClientPlayHapticRequest request{.chain = 'aohp', .count = 1};
  request.entries[0] = {.amplifier = 16, .asset = 0, .gain = 1 << 16};
  host::HubService& service = machine.driver.service("bev-audio");
  EXPECT_EQ(service.command(38, bytes_of(request).first(kWithOne - 1)).status, IoStatus::not_ready);
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  EXPECT_EQ(service.command(38, bytes_of(request).first(kWithOne - 1)).status, IoStatus::bad_argument);
  ASSERT_EQ(service.command(38, bytes_of(request).first(kWithOne)).status, IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(taps.size(), 1u);
}

// The waveform is longer than the FIFO. While it is being played, the host loads other waveforms and also replaces this
// one. The replacement is delayed until all samples of the old waveform have been read.
TEST_F(Haptics, ALongWaveformIsPlayedWithoutGaps) {
  constexpr u32 kSettlingFrames = 20;
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(1), IoStatus::ok);
  machine.session.run_for(10 * soc::kMillisecond);
  for (const u16 other : {0, 2})
    EXPECT_EQ(haptics.load_waveform(other, host::tap_waveform(200, 3)), IoStatus::ok);
  const soc::Time asked = machine.chip.now();
  EXPECT_EQ(haptics.load_waveform(1, host::tap_waveform(200, 3)), IoStatus::ok);
  EXPECT_GT(machine.chip.now() - asked, 50 * soc::kMillisecond) << "it was not being played any more";
  machine.session.run_for(soc::kSecond);
  std::vector<soc::AudioProcessor::Frame> expected(kSettlingFrames);
  for (const s16 sample : host::tap_waveform(150, 15)) expected.push_back({0, sample});
  EXPECT_EQ(machine.board.audio_processor.played, expected);
  ASSERT_EQ(taps.size(), 1u);
  EXPECT_NEAR(static_cast<double>(taps[0].end - taps[0].start) / soc::kMillisecond, 99, 0.5);
  ASSERT_EQ(haptics.tap(1), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(taps.size(), 2u);
  EXPECT_NEAR(static_cast<double>(taps[1].end - taps[1].start) / soc::kMillisecond, 15, 1) << "the new one";
}

// The haptics chain is running, but plays no waveform, so the replacement does not have to wait.
TEST_F(Haptics, AnUnusedWaveformIsReplacedImmediately) {
  ClientPlayHapticRequest request{.chain = 'aohp', .count = 1};
  request.entries[0] = {.amplifier = channelKey(1), .asset = 1, .gain = 1 << 16};
  ASSERT_EQ(audio.set('bhap', kPrepareToPlayProperty, request), IoStatus::ok);
  ASSERT_EQ(haptics.power('runn'), IoStatus::ok);
  const soc::Time asked = machine.chip.now();
  EXPECT_EQ(haptics.load_waveform(1, host::tap_waveform(200, 3)), IoStatus::ok);
  EXPECT_LT(machine.chip.now() - asked, soc::kMillisecond);
}

TEST_F(Haptics, EndWhenTheAmplifierIsSwitchedOff) {
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(1), IoStatus::ok);
  machine.session.run_for(20 * soc::kMillisecond);
  ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
  const soc::Time now = machine.chip.now();
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(taps.size(), 1u);
  EXPECT_LE(taps[0].end, now);
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(0), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(taps.size(), 2u);
}

// The wearer turns the crown while the host stops an alarm. The haptics manager then still needs the amplifier for a
// short time.
TEST_F(Haptics, TheHostCanEndItsTapAfterAClick) {
  const PlayAssetRequest click{.client = kHapticsDetent, .gains = {1 << 16, 0}, .assets = {0, kNoAsset}};
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(1), IoStatus::ok);
  machine.session.run_for(20 * soc::kMillisecond);
  ASSERT_EQ(machine.driver.service("bev-haptics-manager").command(kPlayAsset, bytes_of(click)).status,
            IoStatus::ok);
  machine.session.run_for(5 * soc::kMillisecond);
  ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
  const soc::Time now = machine.chip.now();
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  machine.session.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(haptics.tap(0), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(taps.size(), 2u);
  EXPECT_LE(taps[0].end, now);
}

TEST_F(Haptics, ARefusedRequestDoesNotBlockTheNextOne) {
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  EXPECT_EQ(haptics.tap(20), IoStatus::bad_argument);
  ClientPlayHapticRequest too_many{.chain = 'aohp', .count = 3};
  EXPECT_EQ(haptics.play(too_many), IoStatus::bad_argument);
  EXPECT_EQ(state(), 'pwrd');
  ClientPlayHapticRequest with_address{.chain = 'aohp', .count = 1};
  with_address.entries[0] = {.amplifier = channelKey(1), .asset = 0, .gain = 1 << 16};
  with_address.completion = reinterpret_cast<decltype(with_address.completion)>(0x1000);
  ASSERT_EQ(haptics.play(with_address), IoStatus::ok) << "but nothing of the host's is called";
  EXPECT_EQ(haptics.tap(0), IoStatus::not_ready) << "one after the other";
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(taps.size(), 1u);
}

// A waveform's count increases for each channel on which it is played. If a request has two entries for the same
// channel, only the later entry is played.
TEST_F(Haptics, AreCountedByWaveform) {
  constexpr u32 kPlayCounts = 207;
  const auto counts = [&] {
    const host::HubAnswer answer = audio.property('bhap', kPlayCounts);
    Reader reader(answer.data);
    EXPECT_EQ(reader.read<u32>(), 20u);
    const u32 first = reader.read<u32>();
    return std::pair(first, reader.read<u32>());
  };
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  for (const u32 second : {channelKey(0), channelKey(1)}) {
    ClientPlayHapticRequest request{.chain = 'aohp', .count = 2};
    request.entries[0] = {.amplifier = channelKey(1), .asset = 0, .gain = 1 << 16};
    request.entries[1] = {.amplifier = second, .asset = 0, .gain = 1 << 16};
    ASSERT_EQ(haptics.play(request), IoStatus::ok);
    machine.session.run_for(50 * soc::kMillisecond);
  }
  EXPECT_EQ(counts(), std::pair(3u, 0u));
  ASSERT_EQ(haptics.load_waveform(0, host::tap_waveform(150, 2)), IoStatus::ok);
  EXPECT_EQ(counts(), std::pair(0u, 0u));
}

// The haptics manager switches the amplifier on, and keeps it on a little longer than necessary.
TEST_F(Haptics, AmplifierPowersOffShortlyAfterTheLastTap) {
  host::HubService& manager = machine.driver.service("bev-haptics-manager");
  const PlayAssetRequest request{.client = kHapticsHost, .gains = {1 << 16, 0}, .assets = {0, kNoAsset}};
  for (u64 i = 1; i <= 3; ++i) {
    ASSERT_EQ(manager.command(kPlayAsset, bytes_of(request)).status, IoStatus::ok);
    machine.session.run_for(30 * soc::kMillisecond);
    EXPECT_EQ(taps.size(), i);
    EXPECT_EQ(state(), 'pwrd');
  }
  machine.session.run_for(40 * soc::kMillisecond);
  EXPECT_EQ(state(), 'idle');
  EXPECT_EQ(taps.size(), 3u);
}

// The host's request leaves the chain in a state in which no tap can start. The haptics manager's request ends this
// state.
TEST_F(Haptics, CanBeRequestedAfterTheHostHasStartedTheChain) {
  host::HubService& manager = machine.driver.service("bev-haptics-manager");
  const PlayAssetRequest request{.client = kHapticsHost, .gains = {1 << 16, 0}, .assets = {0, kNoAsset}};
  ASSERT_EQ(haptics.power('runn'), IoStatus::ok);
  EXPECT_EQ(state(), 'runn');
  ASSERT_EQ(manager.command(kPlayAsset, bytes_of(request)).status, IoStatus::ok);
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(taps.size(), 1u);
}

// A short time after its click, the haptics manager no longer needs the amplifier. The host then plays its own tap.
TEST_F(Haptics, AnEarlierClickDoesNotEndATapOfTheHost) {
  host::HubService& manager = machine.driver.service("bev-haptics-manager");
  const PlayAssetRequest click{.client = kHapticsDetent, .gains = {1 << 16, 0}, .assets = {0, kNoAsset}};
  ASSERT_EQ(manager.command(kPlayAsset, bytes_of(click)).status, IoStatus::ok);
  machine.session.run_for(30 * soc::kMillisecond);
  const ClientPowerRequest power{.chain = 'aohp', .amplifier = channelKey(1), .state = 'pwrd'};
  ASSERT_EQ(machine.driver.service("bev-audio").command(kPowerRequest, bytes_of(power)).status, IoStatus::ok);
  ASSERT_EQ(haptics.tap(1), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(taps.size(), 2u);
  EXPECT_NEAR(static_cast<double>(taps[1].end - taps[1].start) / soc::kMillisecond, 99, 0.5);
}

// The host can reset nodes, or hold them in a state, for diagnosis. Taps that this interrupts must end, too.
TEST_F(Haptics, ContinueAfterTheHostHasStoppedTheirOutput) {
  constexpr u32 kNodeState = 100, kHeld = 116, kDeveloper = 7;
  host::HubService& manager = machine.driver.service("bev-haptics-manager");
  const PlayAssetRequest request{.client = kHapticsHost, .gains = {1 << 16, 0}, .assets = {1, kNoAsset}};
  ASSERT_EQ(audio.command(NodeCommand::attach, std::array<u32, 2>{'shim', kDeveloper}).status, IoStatus::ok);
  for (const auto& [node, property] :
       {std::pair{'aohp', u32{kChainState}}, {'shim', kNodeState}, {'grdy', kNodeState}, {'shim', kHeld}}) {
    SCOPED_TRACE(testing::Message() << FourCharacterText(node).text << " " << property);
    ASSERT_EQ(manager.command(kPlayAsset, bytes_of(request)).status, IoStatus::ok);
    machine.session.run_for(20 * soc::kMillisecond);
    ASSERT_EQ(audio.set(node, property, u32{'idle'}), IoStatus::ok);
    machine.session.run_for(100 * soc::kMillisecond);
    EXPECT_EQ(state(), 'idle');
    if (property == kHeld) {
      ASSERT_EQ(manager.command(kPlayAsset, bytes_of(request)).status, IoStatus::ok) << "which cannot end";
      machine.session.run_for(200 * soc::kMillisecond);
      ASSERT_EQ(audio.set(node, property, u32{0}), IoStatus::ok);
    }
    taps.clear();
    EXPECT_EQ(manager.command(kPlayAsset, bytes_of(request)).status, IoStatus::ok);
    machine.session.run_for(200 * soc::kMillisecond);
    EXPECT_EQ(taps.size(), 1u);
  }
}

// The haptics manager counts the requested taps. When it switches the amplifier off, the host gets their number as a
// hint about what has kept the image awake. A sleeping host gets this hint when it wakes.
TEST_F(Haptics, ReportTheNumberOfRequestedTapsToTheHost) {
  constexpr u8 kAskedByHost = 57;
  host::HubService& manager = machine.driver.service("bev-haptics-manager");
  host::HubService& hints = machine.driver.service("wakehint");
  EXPECT_EQ(hints.command(kAggregateEnable).status, IoStatus::ok);
  const PlayAssetRequest request{.client = kHapticsHost, .gains = {1 << 16, 0}, .assets = {0, kNoAsset}};
  for (const bool sleeps : {false, true}) {
    for (int i = 0; i < 3; ++i) {
      ASSERT_EQ(manager.command(kPlayAsset, bytes_of(request)).status, IoStatus::ok);
      machine.session.run_for(30 * soc::kMillisecond);
    }
    if (sleeps) machine.driver.stop();
    machine.session.run_for(100 * soc::kMillisecond);
    if (sleeps) machine.driver.start();
    machine.session.run_for(soc::kMillisecond);
    ASSERT_EQ(hints.reports.size(), 1u) << sleeps;
    EXPECT_EQ(hints.reports[0].type, kAggregateReportType);
    const auto entry = Reader(std::exchange(hints.reports, {})[0].data).read<AggregateEntry>();
    EXPECT_EQ(entry.kind, AggregateEntry::sum);
    EXPECT_EQ(entry.key, kAskedByHost);
    EXPECT_EQ(u32{entry.value_or_sum}, 3u);
  }
}

// A failed operation leaves nothing switched on, and succeeds once the amplifier works again.
TEST_F(Haptics, RecoverAfterTheAmplifierFailedTemporarily) {
  const auto is_off = [&] { return !amplifier.is_playing(0) && !amplifier.is_playing(1); };
  amplifier.is_stuck = true;
  EXPECT_NE(haptics.power('pwrd'), IoStatus::ok);
  EXPECT_EQ(state(), 'idle');
  amplifier.is_stuck = false;
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  EXPECT_FALSE(is_off());
  amplifier.is_stuck = true;
  EXPECT_NE(haptics.power('idle'), IoStatus::ok);
  amplifier.is_stuck = false;
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(0), IoStatus::ok);
  machine.session.run_for(50 * soc::kMillisecond);
  ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
  EXPECT_TRUE(is_off());
  EXPECT_EQ(taps.size(), 1u);
}

TEST_F(Haptics, ContinueWhileTheHostSleeps) {
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(1), IoStatus::ok);
  machine.driver.stop();
  machine.session.run_for(soc::kSecond);
  machine.driver.start();
  ASSERT_EQ(taps.size(), 1u);
  EXPECT_NEAR(static_cast<double>(taps[0].end - taps[0].start) / soc::kMillisecond, 99, 0.5);
  ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
  EXPECT_FALSE(amplifier.is_playing(1));
}

// The chip keeps the power of the audio hardware while the image restarts.
TEST_F(Haptics, WorkAfterTheImageHasRestartedDuringATap) {
  constexpr u32 kChannels = 0x4400, kBoostFailure = 1 << 21;
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(1), IoStatus::ok);
  machine.session.run_for(20 * soc::kMillisecond);
  amplifier.raise(kBoostFailure);
  machine.restart();
  ASSERT_TRUE(machine.session.run_until(machine.session.is_up));
  machine.driver.start();
  load_assets();
  EXPECT_EQ(amplifier.get(kChannels), 0u);
  taps.clear();
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(0), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(taps.size(), 1u);
}

// The firmware restarts the amplifier's boost converter so quickly that the wearer notices no interruption.
TEST_F(Haptics, ContinueAfterTheBoostConverterFailed) {
  constexpr u32 kBoostFailed = 1 << 21;
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(1), IoStatus::ok);
  machine.driver.stop();
  machine.session.run_for(20 * soc::kMillisecond);
  amplifier.raise(kBoostFailed);
  EXPECT_FALSE(amplifier.is_playing(1));
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(taps.size(), 1u);
  EXPECT_NEAR(static_cast<double>(taps[0].end - taps[0].start) / soc::kMillisecond, 99, 0.5);
}

// The amplifier can play its stored waveforms while all other hardware sleeps.
TEST_F(Haptics, LoadedWaveformsAreStoredInTheAmplifier) {
  constexpr u32 kMemory = 0x1000'1000;
  const std::vector<s16> samples = host::tap_waveform(200, 4);
  ASSERT_EQ(haptics.load_waveform(0, samples, 'lpeM'), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(number('l92a', 203), 4u) << "done";
  EXPECT_EQ(amplifier.get(kMemory), (samples.size() - 1) << 16 | 1 << 4 | 1);
  EXPECT_EQ(amplifier.get(kMemory + 4), 0x1008u << 16 | 15 << 8);
  for (u32 i = 0; i < samples.size(); i += 2)
    ASSERT_EQ(amplifier.get(kMemory + 8 + 2 * i),
              static_cast<u16>(samples[i]) | static_cast<u32>(samples[i + 1]) << 16);

  const u32 words[] = {kShutdownEventId, 1};
  const u8 mode = 1;
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  EXPECT_EQ(audio.command(NodeCommand::handle_event, words, bytes_of(mode)).status, IoStatus::ok);
  EXPECT_FALSE(amplifier.is_playing(1));
  EXPECT_EQ(amplifier.get(0x1400), 0x11u) << "two pins start what it has";
  EXPECT_EQ(amplifier.get(0x1440), 4u);
  ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
  EXPECT_EQ(haptics.power('pwrd'), IoStatus::not_ready);
}

TEST_F(Haptics, HostCanReadTheAmplifiersRegisters) {
  struct [[gnu::packed]] {
    RegisterAccess access{.node = 'l92a', .address_size = 4};
    u32 address = 0, size = 8, data = 0;
  } request;
  const auto send = [&] { return audio.command(NodeCommand::access_register, {}, bytes_of(request)); };
  const host::HubAnswer answer = send();
  EXPECT_EQ(answer.status, IoStatus::ok);
  EXPECT_EQ(Reader(answer.data).read<u64>(), 0x0035'A920u);
  request.size = 3;
  for (const u8 is_write : {0, 1}) {
    request.access.is_write = is_write;
    EXPECT_EQ(send().status, IoStatus::bad_argument) << "shorter than a register";
  }
  request.access.address_size = 3;
  EXPECT_EQ(send().status, IoStatus::unsupported);
  request.access = {.node = 'in0 ', .address_size = 4};
  EXPECT_EQ(send().status, IoStatus::unsupported);
}

// The haptics need the audio processor. If its firmware is invalid or cannot run, they cannot be switched on, and
// nothing stays on. The firmware's initial values must reach the processor's registers and memory.
TEST_F(Haptics, NeedTheAudioProcessorsFirmware) {
  soc::AudioProcessor& processor = machine.board.audio_processor;
  ASSERT_EQ(haptics.load_firmware(std::array<std::byte, 4>{}), IoStatus::ok);
  EXPECT_EQ(haptics.power('pwrd'), IoStatus::invalid_image);
  EXPECT_FALSE(amplifier.is_playing(1));
  EXPECT_EQ(state(), 'idle');
  ASSERT_EQ(haptics.load_firmware(host::audio_processor_firmware()), IoStatus::ok);
  processor.has_cores = false;
  EXPECT_EQ(haptics.power('pwrd'), IoStatus{0x8000'0007});
  processor.has_cores = true;

  struct [[gnu::packed]] {
    RegisterAccess access{.node = 'krov', .address_size = 8};
    u64 address = 0x8'0400;
    u32 size = 8;
  } request;
  const auto read = [&] { return audio.command(NodeCommand::access_register, {}, bytes_of(request)); };
  EXPECT_EQ(read().status, IoStatus::not_running);
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  EXPECT_EQ(Reader(read().data).read<u64>(), 0x2'0000'0001u);
  request.address = 0x1'0000;
  EXPECT_EQ(Reader(read().data).read<u64>(), 0x2222'2222'1111'1111u);
  request.address = 0xFF'FFFC;
  EXPECT_EQ(read().status, IoStatus::bad_argument);
  EXPECT_FALSE(processor.is_playing()) << "only while something is played";
}

TEST_F(Haptics, AFailedStopIsRepeatedBeforeTheNextStart) {
  soc::AudioProcessor& processor = machine.board.audio_processor;
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  processor.has_stuck_units = true;
  ignore(haptics.power('idle'));
  EXPECT_EQ(haptics.power('pwrd'), IoStatus::timed_out);
  processor.has_stuck_units = false;
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(0), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(taps.size(), 1u);
}

TEST_F(Haptics, AudioHardwarePowersOffEvenIfTheAudioProcessorHangs) {
  soc::AudioProcessor& processor = machine.board.audio_processor;
  const auto power = [&] {
    constexpr u64 kDomain = 0x880A8;
    return machine.chip.power_manager.get(kDomain);
  };
  const u64 off = power();
  for (bool* const fault : {&processor.has_stuck_fifos, &processor.has_stuck_units}) {
    ASSERT_EQ(audio.power('aph ', 'runn'), IoStatus::ok);
    EXPECT_NE(power(), off);
    *fault = true;
    EXPECT_EQ(audio.power('aph ', 'idle'), IoStatus::timed_out);
    for (const u32 node : {'krov', 'hpdt', 'apsr', 'shim'}) EXPECT_EQ(number(node, 100), 'idle');
    EXPECT_TRUE(power() == off || processor.has_stuck_units) << "those hold it";
    EXPECT_EQ(audio.power('aph ', 'runn'), IoStatus::timed_out);
    *fault = false;
    ASSERT_EQ(audio.power('aph ', 'runn'), IoStatus::ok);
    EXPECT_EQ(audio.power('aph ', 'idle'), IoStatus::ok);
    EXPECT_EQ(power(), off);
  }
}

// A chain is a path through the audio graph, whose nodes are switched together.
TEST_F(Haptics, HostCanStartAndStopHapticAndSpeakerOutputs) {
  for (u32 index = 0; index < 35; ++index) {
    const u32 node = Reader(audio.command(NodeCommand::identify, std::array{index}).data).read<u32>();
    EXPECT_EQ(number(node, 0), node);
    EXPECT_NE(number(node, 1), 0u) << index;
  }
  for (const u32 chain : {'aph ', 'aphd', 'apa ', 'aohp'})
    for (const u32 wanted : {'runn', 'pw1 ', 'pwrd', 'idle'}) {
      EXPECT_EQ(audio.power(chain, wanted), IoStatus::ok) << FourCharacterText(chain).text;
      EXPECT_EQ(number(chain, kChainState), wanted);
    }
  for (const u32 node : {'krov', 'hpdt', 'am12', 'apsr', 'shim'}) EXPECT_EQ(number(node, 100), 'idle');
  EXPECT_FALSE(amplifier.is_playing(0) || amplifier.is_playing(1));
}

// The hardware stops reading samples in the middle of a tap.
TEST_F(Haptics, AStalledOutputIsAborted) {
  constexpr u32 kTimeouts = 300, kIdleRounds = 302, kIdleTime = 303;
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(1), IoStatus::ok);
  machine.session.run_for(20 * soc::kMillisecond);
  machine.board.shim.disconnect(soc::Shim::transmit, chip::kHapticShimChannel);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(number('grdy', kTimeouts), 1u);
  EXPECT_EQ(number('grdy', kIdleRounds), 5u);
  EXPECT_NEAR(number('grdy', kIdleTime), 5 * 125, 10);
  EXPECT_EQ(state(), 'pwrd');
  ASSERT_EQ(haptics.tap(0), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(taps.size(), 2u) << "nothing is left of the first one";
  EXPECT_NEAR(static_cast<double>(taps[1].end - taps[1].start) / soc::kMillisecond, 13.3, 1);
}

// The output is switched off during a long playback, while the host keeps the node 'grdy' running. The microphone needs
// the same hardware, which therefore stays on.
TEST_F(Haptics, APlaybackIsAbortedIfItsOutputIsSwitchedOff) {
  constexpr u32 kRunning = 112, kTimeouts = 300;
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ClientPlayHapticRequest request{.chain = 'aohp', .duration = 10 * 48'000, .count = 1};
  request.entries[0] = {.amplifier = channelKey(1), .asset = 0, .gain = 1 << 16};
  ASSERT_EQ(haptics.play(request), IoStatus::ok);
  ASSERT_EQ(audio.power('dos0', 'runn'), IoStatus::ok);
  ASSERT_EQ(audio.set('grdy', kRunning, 1), IoStatus::ok);
  ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(number('grdy', kTimeouts), 1u);
}

TEST_F(Haptics, TheAmplifiersFaultsAreHandledAndRecorded) {
  constexpr u32 kOvervoltage = 1 << 16, kBoostFailed = 1 << 21, kDump = 210;
  amplifier.raise(kOvervoltage | kBoostFailed);
  machine.session.run_for(20 * soc::kMillisecond);
  EXPECT_EQ(amplifier.events(), 0u);
  EXPECT_EQ(amplifier.get(0x2000), 1u) << "the boost converter's bypass is on again";

  const u32 words[] = {'am12', kDump, 0};
  const host::HubAnswer answer = audio.command(NodeCommand::get_property, words, {}, 4096);
  Reader dump(answer.data);
  EXPECT_GT(dump.read<u32>(), 1000u);
  EXPECT_EQ(dump.read<u32>() & 0xFF'FFFF, 0x04'0404u);
  dump.read_bytes(3);
  EXPECT_EQ(dump.read<u32>(), 0u) << "the first registers";
  EXPECT_EQ(dump.read<u32>(), 5u);
  EXPECT_EQ(dump.read<u32>(), 0x35'A920u);
}

// An interrupt that occurs four times within 50 ms is masked until it is enabled again.
TEST_F(Haptics, AnInterruptStormIsMasked) {
  using enum soc::AudioProcessor::Source;
  constexpr struct {
    soc::AudioProcessor::Source source;
    u32 number, event;
  } kStriking[] = {{serial, 0, 1 << 1}, {serial, 11, 1 << 2}, {dma, 2, 1 << 3}};
  soc::AudioProcessor& processor = machine.board.audio_processor;
  const auto served = [&](const auto& it, soc::Time pause) {
    u32 count = 0;
    for (; count < 10; ++count) {
      processor.raise(it.source, it.number, it.event);
      machine.session.run_for(pause);
      if (processor.events(it.source, it.number)) break;
    }
    return count;
  };
  for (const auto& [pause, expected] : {std::pair(1, 4u), {1, 4u}, {20, 10u}}) {
    ASSERT_EQ(audio.power('aph ', 'pwrd'), IoStatus::ok);
    for (const auto& it : kStriking)
      EXPECT_EQ(served(it, pause * soc::kMillisecond), expected) << pause << " ms, number " << it.number;
    ASSERT_EQ(audio.power('aph ', 'idle'), IoStatus::ok);
  }
}

struct HapticEvents : Haptics {
  HapticEvents() {
    const ProfileConfiguration haptic_events{11, 5, ProfileMode::set, 1, {}};
    EXPECT_EQ(profile.set(kProfileConfiguration, haptic_events), IoStatus::ok);
  }
  std::vector<ProfileRecord> read() {
    std::vector<ProfileRecord> found;
    for (auto data = profile.get(kProfileRecords).data; !data.empty();
         data = profile.get(kProfileRecords).data)
      for (Reader records(data); records.remaining();) found.push_back(records.read<ProfileRecord>());
    return found;
  }
  host::HubService& profile = machine.driver.service("profile");
};

TEST_F(HapticEvents, ShowWhenTheAudioProcessorStartsAndStops) {
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
  std::vector<std::pair<u32, u32>> phases;
  for (const ProfileRecord& record : read())
    if (record.words[0] > 100) phases.emplace_back(record.words[0], record.words[3]);
  const std::vector<std::pair<u32, u32>> expected{{113, 1}, {113, 0}, {117, 1}, {117, 0},
                                                  {117, 1}, {117, 0}, {114, 1}, {114, 0}};
  EXPECT_EQ(phases, expected);
}

TEST_F(HapticEvents, ShowAFailedStartAsASingleStep) {
  EXPECT_EQ(haptics.load_firmware(bytes_of(u32{0})), IoStatus::ok);
  EXPECT_NE(audio.power('aph ', 'pw1 '), IoStatus::ok);
  std::vector<u32> steps;
  for (const ProfileRecord& record : read())
    if (record.words[2] == 'krov') steps.push_back(record.words[0]);
  EXPECT_EQ(steps, (std::vector<u32>{22, 23, 11}));
}
}  // namespace
