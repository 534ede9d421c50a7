// needs: images/hubfw
// Settings of the microphone, and recording while the watch does other things.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/haptics.h"
#include "host/hub/machine.h"
#include "hub/audio/microphone/protocol.h"
#include "hub/motion/gesture/protocol.h"
#include "hub/sensors/properties.h"

namespace {
struct Microphone : testing::Test {
  struct Booted : host::HubMachine {
    Booted() {
      session.boot();
      driver.start();
    }
  };

  host::HubMessageData settings() { return audio.property('pdm0', kMicrophoneSettings, 1000).data; }
  u32 figure(u32 property) { return Reader(audio.property('dos0', property).data).read<u32>(); }

  Booted machine;
  soc::Microphone& microphone = machine.board.microphone;
  host::HubAudio audio{machine.driver};
};

TEST_F(Microphone, NewFrequencyTakesEffectOnlyAfterRecordingEnds) {
  constexpr u32 kFrequency = 8;  // offset in the settings
  const u32 twice = 1'920'000;
  host::HubMessageData changed = settings();
  ASSERT_EQ(changed.size(), 631u);
  const host::HubMessageData before = changed;
  std::ranges::copy(bytes_of(twice), changed.begin() + kFrequency);

  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  EXPECT_EQ(audio.set('pdm0', kMicrophoneSettings, changed), IoStatus::unsupported);
  EXPECT_EQ(settings(), changed);
  EXPECT_EQ(audio.power('lai ', 'runn'), IoStatus::ok);
  EXPECT_EQ(microphone.clock_frequency(), 960'000u);
  ASSERT_EQ(audio.power('lai ', 'idle'), IoStatus::ok);
  ASSERT_EQ(audio.power('lpai', 'idle'), IoStatus::ok);

  ASSERT_EQ(audio.power('lpai', 'pwrd'), IoStatus::ok);
  EXPECT_EQ(microphone.clock_frequency(), twice);
  EXPECT_EQ(audio.power('lpai', 'runn'), IoStatus::not_permitted)
      << "the filter does not make 16 kHz of that";
  ASSERT_EQ(audio.power('lpai', 'idle'), IoStatus::ok);
  std::ranges::copy(bytes_of(u32{0}), changed.begin() + kFrequency);
  ASSERT_EQ(audio.set('pdm0', kMicrophoneSettings, changed), IoStatus::ok);
  EXPECT_EQ(audio.power('lpai', 'runn'), IoStatus::not_permitted) << "without a clock";
  ASSERT_EQ(audio.power('lpai', 'idle'), IoStatus::ok);
  ASSERT_EQ(audio.set('pdm0', kMicrophoneSettings, before), IoStatus::ok);
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
}

// The chain 'hpai' switches the microphone to a faster clock, and afterwards back to the usual one.
TEST_F(Microphone, NewClockSettingsTakeEffectWhenTheClockStartsAgain) {
  struct Clock {
    u32 source, frequency;
  };
  constexpr u32 kUsual = 960'000, kNewUsual = 1'920'000, kFast = 2'400'000, kNewFast = 1'200'000;
  ASSERT_EQ(audio.set('pdm0', kFastClock, Clock{'plla', kFast}), IoStatus::ok);
  ASSERT_EQ(audio.power('lpai', 'pwrd'), IoStatus::ok);
  const std::array<u32, 3> changed{0, 'plla', kNewUsual};
  EXPECT_EQ(audio.set('pdm0', kMicrophoneSettings, changed), IoStatus::unsupported);
  EXPECT_EQ(microphone.clock_frequency(), kUsual);
  ASSERT_EQ(audio.power('hpai', 'pwrd'), IoStatus::ok);
  ASSERT_EQ(audio.set('pdm0', kFastClock, Clock{'plla', kNewFast}), IoStatus::ok);
  ASSERT_EQ(audio.power('lai ', 'pwrd'), IoStatus::ok);
  EXPECT_EQ(microphone.clock_frequency(), kFast);
  ASSERT_EQ(audio.power('hpai', 'idle'), IoStatus::ok);
  EXPECT_EQ(microphone.clock_frequency(), kNewUsual);
  ASSERT_EQ(audio.power('hpai', 'pwrd'), IoStatus::ok);
  EXPECT_EQ(microphone.clock_frequency(), kNewFast);
}

// The setting only takes effect when the chain 'hpai' no longer needs its own clock.
TEST_F(Microphone, StopsRecordingWhenItsClockIsSwitchedOff) {
  constexpr std::array<u32, 3> kOff{0, 'off ', 0}, kUsual{0, 'plla', 960'000};
  ASSERT_EQ(audio.set('pdm0', kFastClock, std::array<u32, 2>{'plla', 2'400'000}), IoStatus::ok);
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  ASSERT_EQ(audio.power('hpai', 'pwrd'), IoStatus::ok);
  ASSERT_EQ(audio.set('pdm0', kMicrophoneSettings, kOff), IoStatus::ok);
  EXPECT_EQ(audio.power('hpai', 'idle'), IoStatus::not_permitted) << "the other chain cannot record any more";
  audio.sounds.clear();
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_TRUE(audio.sounds.empty());
  ASSERT_EQ(audio.set('pdm0', kMicrophoneSettings, kUsual), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_FALSE(audio.sounds.empty());
}

TEST_F(Microphone, CannotRecordIfItsClockHasNoFrequency) {
  const std::array<u32, 3> without_frequency{0, 'plla', 0};
  ASSERT_EQ(audio.set('pdm0', kMicrophoneSettings, without_frequency), IoStatus::ok);
  EXPECT_EQ(audio.power('lgai', 'runn'), IoStatus::not_permitted);
  machine.session.run_for(100 * soc::kMillisecond);
}

TEST_F(Microphone, DiscardsSamplesUntilItHasSettled) {
  constexpr u32 kTurnOnTime = 50;  // in ms
  microphone.samples = [sample = s16{0}]() mutable { return ++sample; };
  ASSERT_EQ(audio.set('pdm0', kTurnOnTimes, PerMicrophoneValues{2, {10, kTurnOnTime}}), IoStatus::ok);
  ASSERT_EQ(audio.power('lpai', 'pwrd'), IoStatus::ok);
  machine.session.run_for(20 * soc::kMillisecond);
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  machine.session.run_for(200 * soc::kMillisecond);
  ASSERT_FALSE(audio.sounds.empty());
  EXPECT_NEAR(audio.sounds[0].samples[0], 480, 20);
}

TEST_F(Microphone, ProvidesItsCalibrationToLoudnessMeasurement) {
  EXPECT_EQ(figure(kExposureMicrophoneTurnOnTime), 0u);
  EXPECT_EQ(figure(kExposureMicrophoneSettleTime), 50u);
  ASSERT_EQ(audio.set('pdm0', kTurnOnTimes, PerMicrophoneValues{2, {10, 20}}), IoStatus::ok);
  EXPECT_EQ(figure(kExposureMicrophoneTurnOnTime), 10u);
  ASSERT_EQ(audio.set('pdm0', kTurnOnTimes, std::array<u32, 2>{1, 30}), IoStatus::ok) << "its start alone";
  EXPECT_EQ(figure(kExposureMicrophoneTurnOnTime), 30u);
  EXPECT_EQ(audio.set('pdm0', kTurnOnTimes, std::array<u32, 7>{1, 30}), IoStatus::bad_argument);
  ASSERT_EQ(audio.set('pdm0', kSensitivities, PerMicrophoneValues{}), IoStatus::ok);
  EXPECT_EQ(figure(kExposureMicrophoneSensitivity), 0u);
  const u32 time = 70;
  EXPECT_EQ(audio.set('dos0', kExposureMicrophoneSettleTime, u16{70}), IoStatus::bad_argument);
  ASSERT_EQ(audio.set('dos0', kExposureMicrophoneSettleTime, time), IoStatus::ok);
  EXPECT_EQ(figure(kExposureMicrophoneSettleTime), time);
  EXPECT_EQ(audio.set('dos0', kExposureMicrophoneTurnOnTime, time), IoStatus::not_writable);
}

TEST_F(Microphone, SupportsOnlyOneChannel) {
  constexpr u32 kChannelControlProperty = 301, kOfThePump = 201;
  using Masks = std::array<u32, 4>;
  EXPECT_EQ(audio.set('lpai', kChannelControlProperty, Masks{3, 1, 0, 0}), IoStatus::ok);
  EXPECT_EQ(audio.property('in0 ', kOfThePump).data, host::join(bytes_of(Masks{3, 1, 0, 0})));
  EXPECT_EQ(audio.set('lpai', kChannelControlProperty, std::array<u32, 5>{1, 1, 0, 1, 7}), IoStatus::ok);
  for (const Masks& masks : {Masks{2, 1, 0, 1}, Masks{3, 3, 0, 1}})
    EXPECT_EQ(audio.set('lpai', kChannelControlProperty, masks), IoStatus::bad_argument);
  EXPECT_EQ(audio.set('lpai', kChannelControlProperty, std::array<u32, 3>{1, 1, 0}), IoStatus::bad_argument);
}

TEST_F(Microphone, RaisingTheWristAgainExtendsTheRecording) {
  constexpr u32 kListensOnGesture = 400, kOn = 1;
  using Wrist = soc::Wrist;
  machine.board.start_movements({{Wrist::lowered, 1},
                                 {Wrist::still, 3},
                                 {Wrist::raised, 0.8},
                                 {Wrist::still, 0.8},
                                 {Wrist::lowered, 0.8},
                                 {Wrist::still, 0.5},
                                 {Wrist::raised, 0.8},
                                 {Wrist::still, 20}});
  ASSERT_EQ(audio.set('lgai', kListensOnGesture, kOn), IoStatus::ok);
  const GestureControlCommand may_wake{.control = GestureControlCommand::kAllowHostWake, .option = 1};
  ASSERT_EQ(machine.driver.service("gesture").command(kGestureCommandCode, bytes_of(may_wake)).status,
            IoStatus::ok);
  ASSERT_TRUE(machine.session.run_until([&] { return microphone.clock_frequency() != 0; }, 6 * soc::kSecond));
  const soc::Time start = machine.chip.now();
  ASSERT_TRUE(
      machine.session.run_until([&] { return microphone.clock_frequency() == 0; }, 20 * soc::kSecond));
  EXPECT_GT(machine.chip.now() - start, 6 * soc::kSecond);
  EXPECT_LT(machine.chip.now() - start, 7500 * soc::kMillisecond);
}

TEST_F(Microphone, GestureRecordingLastsFourSecondsEvenIfDisabledMeanwhile) {
  constexpr u32 kListensOnGesture = 400, kOn = 1, kOff = 0;
  using Wrist = soc::Wrist;
  machine.board.start_movements({{Wrist::lowered, 1},
                                 {Wrist::still, 3},
                                 {Wrist::raised, 0.8},
                                 {Wrist::still, 0.8},
                                 {Wrist::lowered, 0.8},
                                 {Wrist::still, 0.5},
                                 {Wrist::raised, 0.8},
                                 {Wrist::still, 20}});
  ASSERT_EQ(audio.set('lgai', kListensOnGesture, kOn), IoStatus::ok);
  const GestureControlCommand may_wake{.control = GestureControlCommand::kAllowHostWake, .option = 1};
  ASSERT_EQ(machine.driver.service("gesture").command(kGestureCommandCode, bytes_of(may_wake)).status,
            IoStatus::ok);
  ASSERT_TRUE(machine.session.run_until([&] { return microphone.clock_frequency() != 0; }, 6 * soc::kSecond));
  ASSERT_EQ(audio.set('lgai', kListensOnGesture, kOff), IoStatus::ok);
  machine.session.run_for(3900 * soc::kMillisecond);
  EXPECT_NE(microphone.clock_frequency(), 0u);
  machine.session.run_for(200 * soc::kMillisecond);
  EXPECT_EQ(microphone.clock_frequency(), 0u);
}

// The first report after the host wakes has no packet header. These quiet samples look like one of the wrong length.
TEST_F(Microphone, AWakingHostGetsTheLatestSamples) {
  microphone.samples = [sample = s16{0}]() mutable { return sample = !sample; };
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  machine.driver.stop();
  machine.session.run_for(3 * soc::kSecond);
  machine.driver.start();
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(audio.history.size(), 16'000u);
}

// Haptic output and recording use the same run loop and the same DMA shim.
TEST_F(Microphone, KeepsRecordingDuringHapticTaps) {
  ASSERT_EQ(machine.controller.connect(), IoStatus::ok);
  machine.session.run_for(20 * soc::kMillisecond);
  host::HubHaptics haptics{machine.driver};
  ASSERT_EQ(haptics.load_firmware(host::audio_processor_firmware()), IoStatus::ok);
  ASSERT_EQ(haptics.load_waveform(0, host::tap_waveform(150, 2)), IoStatus::ok);
  host::HubAudio listener{machine.driver};
  u64 end = 0;
  listener.on_sound = [&](const host::RecordedSound& sound) {
    if (end) {
      EXPECT_EQ(sound.stream.position - end, sound.samples.size() * sizeof(s16));
    }
    end = sound.stream.position;
  };
  ASSERT_EQ(listener.power('lpai', 'runn'), IoStatus::ok);
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
    ASSERT_EQ(haptics.tap(0), IoStatus::ok);
    machine.session.run_for(30 * soc::kMillisecond);
    ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
    machine.session.run_for(30 * soc::kMillisecond);
  }
  EXPECT_EQ(machine.board.motor.pulses.size(), 3u);
  EXPECT_EQ(microphone.lost_bytes(), 0u);
  EXPECT_GT(end, 0u);
}

TEST_F(Microphone, KeepsRecordingWhileASensorIsSuspended) {
  constexpr u64 kSamplesPerSecond = 16'000;
  u64 heard = 0;
  audio.on_sound = [&](const host::RecordedSound& sound) { heard += sound.samples.size(); };
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  machine.session.run_for(200 * soc::kMillisecond);
  for (const char* const sensor : {"pressure", "accel"}) {
    ASSERT_EQ(machine.driver.service(sensor).set(kSuspended, u32{1}), IoStatus::ok);
    heard = 0;
    machine.session.run_for(soc::kSecond);
    EXPECT_NEAR(static_cast<double>(heard), kSamplesPerSecond, kSamplesPerSecond / 20) << sensor;
    ASSERT_EQ(machine.driver.service(sensor).set(kSuspended, u32{0}), IoStatus::ok);
  }
  EXPECT_EQ(microphone.lost_bytes(), 0u);
}

TEST_F(Microphone, RefusesRequestsWithAWrongLength) {
  host::HubService& service = machine.driver.service("bev-audio");
  const std::array<u32, 3> payload{'pdm0', 100, 0};
  const auto send = [&](u32 length) {
    const AudioPacket header{.kind = AudioPacketKind(kFirstNodeCommand + u32(NodeCommand::get_property)),
                             .length = length};
    return service.command(kNodeCommand, host::join(bytes_of(header), bytes_of(payload))).status;
  };
  constexpr u32 kLength = sizeof(AudioPacket) + sizeof payload;
  ASSERT_EQ(send(kLength), IoStatus::ok);
  for (const u32 length : {0u, 35u, 36u, kLength - 5, kLength - 1, kLength + 1, kLength + 4096, ~0u})
    EXPECT_EQ(send(length), IoStatus::bad_argument) << length;
  for (const u32 size : {1u, 4096u, ~0u, ~0u - 11}) {
    const std::array<u32, 3> words{'pdm0', kTurnOnTimes, size};
    EXPECT_EQ(audio.command(NodeCommand::set_property, words).status, IoStatus::bad_argument) << size;
  }
  ClientPowerRequest request{.chain = 'lpai', .state = 'runn'};
  EXPECT_EQ(service.command(kPowerRequest, bytes_of(request).first(47)).status, IoStatus::bad_argument);
  EXPECT_EQ(microphone.clock_frequency(), 0u);
  request.completion = reinterpret_cast<decltype(request.completion)>(0x1000);
  EXPECT_EQ(service.command(kPowerRequest, bytes_of(request)).status, IoStatus::ok)
      << "but nothing of the host's is called";
}
}  // namespace
