// needs: images/hubfw
// The audio processor and the sample paths to and from it, with failures of each piece of hardware.
#include <gtest/gtest.h>

#include "chip/hub.h"
#include "common/reader.h"
#include "host/hub/haptics.h"
#include "host/hub/machine.h"
#include "hub/audio/graph/state.h"
#include "hub/framework/profile/protocol.h"

namespace {
struct Playing {
  struct Booted : host::HubMachine {
    explicit Booted(u32 debug) {
      session.image.patches().set('adbg', debug);
      session.boot();
      driver.start();
    }
  };
  explicit Playing(u32 debug = 0) : machine(debug) { start(); }
  void start() {
    ASSERT_EQ(machine.controller.connect(), IoStatus::ok);
    machine.session.run_for(20 * soc::kMillisecond);
    ASSERT_EQ(haptics.load_waveform(0, host::tap_waveform(150, 2)), IoStatus::ok);
  }
  void load_firmware() { ASSERT_EQ(haptics.load_firmware(host::audio_processor_firmware()), IoStatus::ok); }

  u32 number(u32 node, u32 property) { return Reader(audio.property(node, property).data).read<u32>(); }
  u32 power_of(u64 domain) const { return machine.chip.power_manager.get(domain) & 0xF; }
  bool can_tap() {
    const u64 before = machine.board.motor.pulses.size();
    if (haptics.power('pwrd') != IoStatus::ok || haptics.tap(0) != IoStatus::ok) return false;
    machine.session.run_for(50 * soc::kMillisecond);
    return haptics.power('idle') == IoStatus::ok && machine.board.motor.pulses.size() == before + 1;
  }

  Booted machine;
  host::HubAudio audio{machine.driver};
  host::HubHaptics haptics{machine.driver};
};

// A power domain does not reach the requested state.
TEST(AudioProcessor, RecoversWhenItsPowerDomainWorksAgain) {
  constexpr u64 kDomains[] = {0x88090, 0x880A0, 0x880A8, 0x35004, 0x35008, 0x3505C};
  Playing it;
  it.load_firmware();
  const auto is_off = [&] {
    return !it.power_of(kDomains[0]) && !it.power_of(kDomains[1]) && !it.power_of(kDomains[2]);
  };
  ASSERT_TRUE(it.can_tap());
  ASSERT_TRUE(is_off());
  for (const u64 offset : kDomains)
    for (const u32 before : {'idle', 'pwrd'}) {
      SCOPED_TRACE(testing::Message() << std::hex << offset << " from " << FourCharacterText(before).text);
      ASSERT_EQ(it.haptics.power(before), IoStatus::ok);
      it.machine.chip.power_manager.hold(offset, true);
      EXPECT_EQ(it.haptics.power(before == 'idle' ? 'pwrd' : 'idle'), IoStatus::timed_out);
      EXPECT_EQ(it.number('aohp', kChainState), 'idle');
      it.machine.chip.power_manager.hold(offset, false);
      EXPECT_TRUE(it.can_tap());
      EXPECT_TRUE(is_off());
    }
}

// After a haptic tap, the path of its samples is flushed. No other tap can start before the flush has succeeded.
TEST(AudioProcessor, CanPlayAgainAfterAFailedFlush) {
  Playing it;
  it.load_firmware();
  ASSERT_EQ(it.haptics.power('pwrd'), IoStatus::ok);
  it.machine.board.audio_processor.has_stuck_fifos = true;
  EXPECT_EQ(it.haptics.tap(0), IoStatus::ok);
  it.machine.session.run_for(50 * soc::kMillisecond);
  for (int times = 0; times < 2; ++times) {
    EXPECT_EQ(it.number('aohp', kChainState), 'pwrd');
    EXPECT_EQ(it.number('dtdt', 100), 'pwrd');
    EXPECT_EQ(it.haptics.tap(0), IoStatus::timed_out);
  }
  it.machine.board.audio_processor.has_stuck_fifos = false;
  EXPECT_TRUE(it.can_tap());
}

TEST(AudioProcessor, CountsItsFailures) {
  Playing it;
  EXPECT_EQ(it.haptics.power('pwrd'), IoStatus::not_ready) << "it has no firmware";
  EXPECT_EQ(it.haptics.power('pwrd'), IoStatus::not_ready);
  it.load_firmware();
  EXPECT_TRUE(it.can_tap());
  ASSERT_TRUE(it.machine.session.refresh_reports());
  const auto channel = it.machine.session.io_reports.channel("KROVFAIL");
  ASSERT_TRUE(channel);
  EXPECT_EQ(channel->name, "KROVFailCount");
  EXPECT_EQ(channel->elements.at(0).value, 2u);
}

TEST(AudioProcessor, HostCanReadAndChangeItsFirmware) {
  enum Property : u32 { kImage = 200, kMaxFirmwareSize, kSize, kChecksum };
  Playing it;
  it.load_firmware();
  const host::HubMessageData image = host::audio_processor_firmware();
  struct [[gnu::packed]] Write {
    RegisterAccess access{.node = 'lpfw', .address_size = 4, .is_write = 1};
    u32 address, size = 4, value = 0;
  };
  const auto write = [&](u32 address, u32 value) {
    const Write request{.address = address, .value = value};
    return it.audio.command(NodeCommand::access_register, {}, bytes_of(request)).status;
  };
  EXPECT_EQ(it.number('lpfw', kMaxFirmwareSize), 46'832u);
  EXPECT_EQ(it.number('lpfw', kSize), image.size());
  const u32 checksum = it.number('lpfw', kChecksum), first = Reader(image).read<u32>();
  EXPECT_EQ(write(0, ~first), IoStatus::ok);
  EXPECT_EQ(it.number('lpfw', kChecksum), ~checksum);
  EXPECT_EQ(write(static_cast<u32>(image.size()) - 2, 0), IoStatus::bad_argument);
  EXPECT_EQ(it.audio.set('lpfw', kSize, bytes_of(first)), IoStatus::not_writable);
  EXPECT_EQ(it.audio.set('lpfw', kImage, host::HubMessageData(46'833)), IoStatus::overrun);
  EXPECT_EQ(it.number('lpfw', kSize), image.size());
  EXPECT_EQ(it.audio.set('krov', 204, bytes_of(first)), IoStatus::not_writable);
  EXPECT_EQ(it.audio.set('krov', 113, bytes_of(first)), IoStatus::ok) << "and forgotten";
  EXPECT_EQ(it.number('krov', 113), 0u);
}

// A boot argument makes the image stop as soon as a step of the audio processor fails.
TEST(AudioProcessor, FailureStopsTheFirmwareIfRequestedByABootArgument) {
  constexpr u32 kStops = 1 << 4;
  Playing it(kStops);
  it.load_firmware();
  it.machine.board.audio_processor.has_cores = false;
  try {
    ignore(it.haptics.power('pwrd'));
    FAIL() << "nothing has stopped";
  } catch (const host::ImageStopped& stopped) {
    EXPECT_TRUE(std::string_view(stopped.what()).find("KessaAudioDrivers panicked.. condition failed: (") !=
                std::string_view::npos)
        << stopped.what();
  }
}
TEST(AudioProcessor, FailureDoesNotStopTheFirmwareIfABootArgumentForbidsIt) {
  constexpr u32 kStops = 1 << 4, kNeverStops = 1 << 3;
  Playing it(kStops | kNeverStops);
  it.load_firmware();
  it.machine.board.audio_processor.has_cores = false;
  EXPECT_EQ(it.haptics.power('pwrd'), IoStatus{0x8000'0007});
  EXPECT_TRUE(it.machine.session.syslog.has_line("\"mKROV.reset()\" failed, configure()"));
  it.machine.board.audio_processor.has_cores = true;
  EXPECT_TRUE(it.can_tap());
}

// Each power change of the amplifier ('am12') or the audio processor ('krov') is recorded as two events with the same
// sequence number.
TEST(AudioProcessor, PowerChangesCreateProfilerEvents) {
  Playing it;
  it.load_firmware();
  host::HubService& profile = it.machine.driver.service("profile");
  const ProfileConfiguration haptic_events{11, 5, ProfileMode::set, 1, {}};
  ASSERT_EQ(profile.set(kProfileConfiguration, haptic_events), IoStatus::ok);
  ASSERT_EQ(it.haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(it.haptics.power('idle'), IoStatus::ok);

  struct Step {
    bool operator==(const Step&) const = default;
    u32 event, who, sequence, from, to;
  };
  std::vector<Step> steps;
  for (auto data = profile.get(kProfileRecords).data; !data.empty(); data = profile.get(kProfileRecords).data)
    for (Reader records(data); records.remaining();) {
      const auto& words = records.read<ProfileRecord>().words;
      if (words[2] == 'am12' || words[2] == 'krov')
        steps.push_back({words[0], words[2], words[3], words[4], words[5]});
    }
  const std::vector<Step> expected{{31, 'am12', 'aohp', 'pw0 ', 0},
                                   {22, 'am12', 0, 'pw0 ', 'pw1 '},
                                   {23, 'am12', 0, 0, 0},
                                   {22, 'krov', 0, 'pw0 ', 'pw1 '},
                                   {23, 'krov', 0, 0, 0},
                                   {22, 'am12', 1, 'pw1 ', 'pwrd'},
                                   {23, 'am12', 1, 0, 0},
                                   {22, 'am12', 2, 'pw1 ', 'pw0 '},
                                   {23, 'am12', 2, 0, 0},
                                   {22, 'krov', 1, 'pw1 ', 'pw0 '},
                                   {23, 'krov', 1, 0, 0}};
  EXPECT_EQ(steps, expected);
}
}  // namespace
