// needs: images/hubfw
// The microphone's recording as the host receives it.
#include "host/hub/audio.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/audio/exposure/protocol.h"
#include "hub/motion/gesture/protocol.h"

namespace {
struct Audio : testing::Test {
  struct Booted : host::HubMachine {
    Booted() {
      session.boot();
      driver.start();
    }
  };

  Audio() { microphone.sound = soc::tone(440, 0.5); }

  std::vector<s16> received() const {
    std::vector<s16> samples;
    for (const host::RecordedSound& sound : audio.sounds)
      samples.insert(samples.end(), sound.samples.begin(), sound.samples.end());
    return samples;
  }
  u32 state_of(u32 node) { return Reader(audio.property(node, 100).data).read<u32>(); }

  bool was_played(const std::vector<s16>& samples) const {
    return std::ranges::search(microphone.recorded_samples, samples).begin() !=
           microphone.recorded_samples.end();
  }

  Booted machine;
  soc::Microphone& microphone = machine.board.microphone;
  host::HubAudio audio{machine.driver};
};

TEST_F(Audio, ArrivesCompletelyAndOnTime) {
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(audio.power('lpai', 'idle'), IoStatus::ok);

  const auto& sounds = audio.sounds;
  ASSERT_NEAR(static_cast<double>(sounds.size()), 50, 1);
  for (u64 i = 0; i < sounds.size(); ++i) {
    EXPECT_EQ(sounds[i].packet.sequence, i + 1);
    const u64 size = sizeof(s16) * sounds[i].samples.size();
    EXPECT_EQ(sounds[i].packet.length, sizeof(AudioPacket) + size);
    EXPECT_EQ(sounds[i].packet.report_length, sizeof(AudioStreamPosition) + size);
    // The hub reads the samples up to 0.1 ms late if it is processing a batch of sensor samples when they are due.
    EXPECT_NEAR(static_cast<double>(sounds[i].stream.time - sounds[0].stream.time),
                20'000 * static_cast<double>(i), 150);
  }
  std::vector<s16> recorded_samples = microphone.recorded_samples;
  const std::vector<s16> samples = received();
  ASSERT_GE(recorded_samples.size(), samples.size());
  EXPECT_LE(recorded_samples.size(), samples.size() + 330) << "more than a period was left behind";
  recorded_samples.resize(samples.size());
  EXPECT_EQ(samples, recorded_samples);
  EXPECT_EQ(microphone.lost_bytes(), 0u);
}

TEST_F(Audio, IsRecordedOnlyOnRequest) {
  EXPECT_EQ(microphone.clock_frequency(), 0u);
  ASSERT_EQ(audio.power('lpai', 'pw1 '), IoStatus::ok);
  EXPECT_EQ(microphone.clock_frequency(), 960'000u);
  EXPECT_EQ(state_of('pdm0'), 'pw1 ');
  machine.session.run_for(soc::kSecond);
  EXPECT_TRUE(microphone.recorded_samples.empty());

  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(audio.power('lpai', 'idle'), IoStatus::ok);
  EXPECT_EQ(microphone.clock_frequency(), 0u);
  const u64 sounds = audio.sounds.size();
  EXPECT_GT(sounds, 0u);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(audio.sounds.size(), sounds);
}

TEST_F(Audio, CanBeRecordedAfterAMicrophoneFault) {
  microphone.is_stuck = true;
  EXPECT_EQ(audio.power('lpai', 'runn'), IoStatus::timed_out);
  for (const u32 node : {'pdm0', 'in0 ', 'mbx0'}) EXPECT_EQ(state_of(node), 'pwrd');
  EXPECT_EQ(audio.power('lpai', 'runn'), IoStatus::timed_out);
  microphone.is_stuck = false;
  EXPECT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_NEAR(static_cast<double>(audio.sounds.size()), 50, 1);
  EXPECT_EQ(audio.power('lpai', 'idle'), IoStatus::ok);
  EXPECT_EQ(microphone.clock_frequency(), 0u);
}

// The chip keeps the microphone's clock and power while the image restarts.
TEST_F(Audio, IsNotRecordedAfterTheImageHasRestarted) {
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  machine.restart();
  ASSERT_TRUE(machine.session.run_until(machine.session.is_up));
  EXPECT_EQ(microphone.clock_frequency(), 0u);
  machine.driver.start();
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  machine.session.run_for(soc::kSecond / 10);
  EXPECT_FALSE(audio.sounds.empty());
}

// The crystal that normally clocks the microphone sleeps with the host. The positions in the records show how much was
// recorded meanwhile.
TEST_F(Audio, IsRecordedWhileTheHostSleeps) {
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_TRUE(microphone.is_clocked_by_crystal());
  machine.driver.stop();
  machine.session.run_for(soc::kSecond);
  EXPECT_FALSE(microphone.is_clocked_by_crystal());
  machine.driver.start();
  machine.session.run_for(soc::kSecond);
  EXPECT_TRUE(microphone.is_clocked_by_crystal());
  const host::RecordedSound& last = audio.sounds.back();
  EXPECT_NEAR(static_cast<double>(last.stream.position / sizeof(s16)), 48'000, 330);
  for (const host::RecordedSound& sound : audio.sounds)
    EXPECT_EQ(sound.samples.back(), microphone.recorded_samples.at(sound.stream.position / sizeof(s16) - 1));
  EXPECT_EQ(audio.history.size(), 16'000u);
  EXPECT_TRUE(was_played(audio.history));
}

// The host wakes while the audio service is waiting for the amplifier, and sleeps again before the service can handle
// the wake-up.
TEST_F(Audio, IsNotLostIfTheHostWakesBriefly) {
  ASSERT_EQ(machine.controller.connect(), IoStatus::ok);
  machine.session.run_for(20 * soc::kMillisecond);
  std::vector<u64> ends;
  audio.on_sound = [&](const host::RecordedSound& sound) {
    ends.push_back(sound.stream.position / sizeof(s16));
  };
  ASSERT_EQ(audio.power('lai ', 'runn'), IoStatus::ok);
  machine.driver.stop();
  machine.session.run_for(soc::kSecond);
  const ClientPowerRequest slow{.chain = 'aohp', .state = 'pwrd'};
  machine.driver.service("bev-audio").send(kPowerRequest, bytes_of(slow));
  machine.session.run_for(soc::kMillisecond);
  machine.driver.start();
  machine.session.run_for(100 * soc::kMicrosecond);
  machine.driver.stop();
  machine.session.run_for(3 * soc::kSecond);
  EXPECT_TRUE(ends.empty());
  machine.driver.start();
  machine.session.run_for(10 * soc::kMillisecond);
  ASSERT_EQ(ends.size(), 2u);
  EXPECT_NEAR(static_cast<double>(ends[0]), 16'000, 330);
  EXPECT_NEAR(static_cast<double>(ends[1]), 64'000, 330);
}

// While the microphone records for one client, it keeps a history of the recording. A new client first gets this
// history.
TEST_F(Audio, BeginsWithTheRecordedHistory) {
  microphone.sound = [](double seconds) { return std::sin(100 * seconds * seconds); };
  ASSERT_EQ(audio.power('lai ', 'runn'), IoStatus::ok);
  machine.session.run_for(soc::kSecond / 2);
  EXPECT_TRUE(audio.sounds.empty() && audio.history.empty());
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  machine.session.run_for(soc::kSecond / 10);
  EXPECT_NEAR(static_cast<double>(audio.history.size()), 8'000, 330);
  std::vector<s16> all = audio.history;
  for (const s16 sample : received()) all.push_back(sample);
  EXPECT_TRUE(was_played(all)) << "without a gap";
}

// The recording contains what the wearer says while the host wakes up.
TEST_F(Audio, IsRecordedForAWhileAfterAWristRaise) {
  constexpr u32 kListensOnGesture = 400, kOn = 1;
  machine.board.start_movements(
      {{soc::Wrist::lowered, 1}, {soc::Wrist::still, 3}, {soc::Wrist::raised, 0.8}, {soc::Wrist::still, 20}});
  ASSERT_EQ(audio.set('lgai', kListensOnGesture, kOn), IoStatus::ok);
  const GestureControlCommand may_wake{.control = GestureControlCommand::kAllowHostWake, .option = 1};
  ASSERT_EQ(machine.driver.service("gesture").command(kGestureCommandCode, bytes_of(may_wake)).status,
            IoStatus::ok);
  machine.session.run_for(3 * soc::kSecond);
  EXPECT_EQ(microphone.clock_frequency(), 0u);
  ASSERT_TRUE(machine.session.run_until([&] { return microphone.clock_frequency() != 0; }, 3 * soc::kSecond));
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  machine.session.run_for(soc::kSecond / 10);
  EXPECT_GT(audio.history.size(), 12'000u);
  ASSERT_EQ(audio.power('lpai', 'idle'), IoStatus::ok);
  EXPECT_NE(microphone.clock_frequency(), 0u);
  machine.session.run_for(4 * soc::kSecond);
  EXPECT_EQ(microphone.clock_frequency(), 0u);
}

TEST_F(Audio, NodesRefuseInvalidRequests) {
  EXPECT_EQ(audio.command(NodeCommand::attach, std::array<u32, 2>{'in0 ', 7}).status, IoStatus::ok);
  EXPECT_EQ(audio.command(NodeCommand::attach, std::array<u32, 2>{'in0 ', 8}).status, IoStatus::busy);
  EXPECT_EQ(audio.command(NodeCommand::detach, std::array<u32, 2>{'in0 ', 8}).status,
            IoStatus::not_permitted);
  EXPECT_EQ(audio.command(NodeCommand::detach, std::array<u32, 2>{'in0 ', 7}).status, IoStatus::ok);
  EXPECT_EQ(audio.command(NodeCommand::attach, std::array<u32, 2>{'mbx0', 7}).status,
            IoStatus::not_permitted);
  EXPECT_EQ(audio.property('none', 100).status, IoStatus::no_device);

  const host::HubAnswer unknown = machine.driver.service("bev-audio").get(500);
  EXPECT_EQ(unknown.status, IoStatus::ok);
  EXPECT_EQ(unknown.data, host::HubMessageData(4));

  constexpr u32 kOwn = 12'345;  // not a predefined property; nodes only store its value for the host
  const u32 value = 42;
  EXPECT_EQ(audio.set('in0 ', kOwn, value), IoStatus::ok);
  EXPECT_EQ(Reader(audio.property('in0 ', kOwn).data).read<u32>(), value);
  const std::array<u32, 3> too_long{'in0 ', kOwn, 4000};
  EXPECT_EQ(audio.command(NodeCommand::set_property, too_long, bytes_of(value)).status,
            IoStatus::bad_argument);
}

// The firmware measures the loudness while the host records. The measurement and the host both get all samples, and
// neither stops the microphone for the other.
TEST_F(Audio, LoudnessMeasurementDoesNotDisturbTheHostsRecording) {
  host::HubService& exposure = machine.driver.service("bev-envsense");
  EXPECT_EQ(exposure.command(kStartMeasuring).status, IoStatus::not_ready);
  ASSERT_EQ(exposure.set(kExposureConfiguration, ExposureConfiguration{.period = 1000, .duration = 500}),
            IoStatus::ok);
  microphone.sound = [](double seconds) {  // 97 dB at 1 kHz, later 110 dB
    return (seconds < 2.8 ? 0.1 : 0.4472) * std::sin(2 * std::numbers::pi * 1000 * seconds);
  };
  const double start = static_cast<double>(machine.chip.core.now()) / static_cast<double>(soc::kSecond);
  ASSERT_LT(start, 0.1);
  ASSERT_EQ(exposure.command(kStartMeasuring).status, IoStatus::ok);
  machine.session.run_for(1250 * soc::kMillisecond);
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(audio.power('lpai', 'idle'), IoStatus::ok);
  machine.session.run_for(3 * soc::kSecond);
  EXPECT_EQ(exposure.command(kStopMeasuring).status, IoStatus::ok);

  std::vector<std::pair<u16, int>> levels;
  for (const host::HubReport& report : exposure.reports)
    levels.emplace_back(report.type, std::lround(Reader(report.data).read<ExposureEvent>().level));
  const std::vector<std::pair<u16, int>> expected = {
      {kNewLevel, 97}, {kNewLevel, 97}, {kTooLoud, 110}, {kNewLevel, 110}};
  EXPECT_EQ(levels, expected);
  EXPECT_NEAR(static_cast<double>(received().size()), 16'000, 330);
  EXPECT_EQ(microphone.clock_frequency(), 0u);
}
}  // namespace
