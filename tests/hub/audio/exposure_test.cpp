// needs: images/hubfw
// Sound exposure: the loudness levels and warnings that the host gets.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "common/reader.h"
#include "host/hub/haptics.h"
#include "host/hub/machine.h"
#include "hub/audio/exposure/protocol.h"
#include "hub/audio/microphone/protocol.h"
#include "hub/framework/profile/protocol.h"
#include "hub/framework/services/protocol.h"

namespace {
struct SoundExposure : testing::Test {
  struct Booted : host::HubMachine {
    Booted() {
      session.boot();
      driver.start();
    }
  };
  SoundExposure() {
    microphone.sound = [this](double seconds) {  // amplitude 1 is the loudest sine
      return std::pow(10, loudness / 20) * std::sin(2 * std::numbers::pi * frequency * seconds);
    };
  }

  template <typename T = u32>
  T get(u32 key) {
    return Reader(service.get(key).data).read<T>();
  }
  host::HubAnswer get(u32 key, u32 room) { return service.command(kGetProperty, bytes_of(key), room); }
  IoStatus configure(const ExposureConfiguration& wanted) {
    return service.set(kExposureConfiguration, wanted);
  }
  void start(const ExposureConfiguration& wanted) {
    ASSERT_EQ(configure(wanted), IoStatus::ok);
    ASSERT_EQ(service.command(kStartMeasuring).status, IoStatus::ok);
  }
  std::vector<u16> reported() {
    std::vector<u16> types;
    for (const host::HubReport& report : std::exchange(service.reports, {})) types.push_back(report.type);
    return types;
  }
  IoStatus pause(u32 type, u32 size, u8 on) {
    return audio.set('dos0', kListenerControlMessage, std::array<u32, 4>{type, size, on, 0});
  }

  double loudness = -20, frequency = 1000;  // in dB and Hz
  Booted machine;
  soc::Microphone& microphone = machine.board.microphone;
  host::HubAudio audio{machine.driver};
  host::HubService& service = machine.driver.service("bev-envsense");
};

TEST_F(SoundExposure, ReportsWhetherItIsConfiguredOrMeasuring) {
  EXPECT_EQ(get(kExposureState), 'redy');
  EXPECT_EQ(get<float>(kCalibration), 0) << "not configured yet";
  EXPECT_EQ(service.command(kStartMeasuring).status, IoStatus::not_ready);
  EXPECT_EQ(service.command(kStopMeasuring).status, IoStatus::ok);
  EXPECT_EQ(configure({.period = 99}), IoStatus::bad_argument);
  EXPECT_EQ(get(kExposureState), 'redy');
  ASSERT_EQ(configure({}), IoStatus::ok);
  EXPECT_EQ(service.get(kExposureConfiguration).data, host::join(bytes_of(ExposureConfiguration{})));
  EXPECT_EQ(get(kExposureState), 'cnfg');
  EXPECT_EQ(get<float>(kCalibration), 120);
  EXPECT_EQ(get(kMicrophoneStartupDuration), 50u);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(service.command(kStartMeasuring).status, IoStatus::ok);
  EXPECT_EQ(get(kExposureState), 'runn');
  EXPECT_EQ(configure({}), IoStatus::busy);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(service.command(kStopMeasuring).status, IoStatus::ok);
  EXPECT_EQ(get(kExposureState), 'cnfg');
}

TEST_F(SoundExposure, RefusesInvalidRequests) {
  constexpr struct {
    u32 key, room;
  } kTooSmall[] = {
      {kServiceKind, 3}, {kExposureConfiguration, 16}, {kLevels, 7}, {kLevels, 19}, {kLastLevel, 3}};
  for (const auto& [key, room] : kTooSmall) EXPECT_EQ(get(key, room).status, IoStatus::bad_argument) << key;
  EXPECT_EQ(get(kLevels, 20).data, host::HubMessageData(8)) << "none";
  EXPECT_EQ(service.get(kExposurePropertyCount).status, IoStatus::unsupported);

  EXPECT_EQ(service.set(kLastLevel, u32{1}), IoStatus::not_writable);
  EXPECT_EQ(service.set(kLastLevel, u8{1}), IoStatus::not_writable);
  EXPECT_EQ(service.set(kExposureConfiguration, std::array<u8, 16>{}), IoStatus::bad_argument);
  EXPECT_EQ(service.set(kSimulatedLevel, u16{1}), IoStatus::bad_argument);
  EXPECT_EQ(service.command(34).status, IoStatus::unsupported);
}

TEST_F(SoundExposure, AnswersIdentificationCommands) {
  const auto text = [](const host::HubMessageData& bytes) {
    return std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  };
  const std::string banner = text(service.command(kGetVersionText).data);
  EXPECT_TRUE(banner.starts_with("VelkoBEVEnvSenseController v")) << banner;
  EXPECT_EQ(banner.back(), '\0');
  EXPECT_EQ(text(service.command(kGetVersionText, {}, 10).data), banner.substr(0, 10));
  const u64 word = 0x1122'3344'5566'7788;
  EXPECT_EQ(service.command(kExposureEcho, bytes_of(word), 4).data, host::join(bytes_of(u32{0x5566'7788})));
  EXPECT_EQ(service.command(kNoExposureCommand).status, IoStatus::ok);
}

TEST_F(SoundExposure, LogsLevelsThatASleepingHostMisses) {
  start({.period = 500, .duration = 200});
  machine.driver.stop();
  machine.session.run_for(soc::kSecond);
  for (const char* const call : {"ret", "_sendNewDataEvent(inEvent)", "ctrlr->_sendEnvSenseEvent(inEvent)"})
    EXPECT_TRUE(machine.session.syslog.has_line('"' + std::string(call) + "\" failed")) << call;
}

// A warning wakes a sleeping host, a level does not.
TEST_F(SoundExposure, RepeatsItsWarningAfterTheHoldOffTime) {
  loudness = 0;  // relative to the loudest sine that the microphone can record, which has 117 dB
  start({.hold_off = 6000, .period = 1000, .duration = 200});
  machine.driver.stop();
  machine.session.run_for(1500 * soc::kMillisecond);
  machine.driver.start();
  machine.session.run_for(7 * soc::kSecond);
  ASSERT_FALSE(service.reports.empty());
  EXPECT_TRUE(service.reports[0].has_woken_host());
  EXPECT_EQ(reported(), (std::vector<u16>{kTooLoud, kNewLevel, kNewLevel, kNewLevel, kNewLevel, kNewLevel,
                                          kTooLoud, kNewLevel}));
  EXPECT_EQ(get(kSentTooLoudReportCount), 2u);
  EXPECT_NEAR(get(kMeasuredSampleCount), 3200, 330);
  EXPECT_EQ(microphone.clock_frequency(), 0u);
}

TEST_F(SoundExposure, NotifiesTheHostWhenManyLevelsAreUnread) {
  start({.period = 100, .duration = 100});
  while (get(kUnreadLevelCount) < 119) machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(get(kSentLevelBatchReportCount), 0u);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(service.reports.back().type, kLevelBatch);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(get(kUnreadLevelCount), 126u);
  EXPECT_GT(get(kLostLevelCount), 0u);

  ASSERT_EQ(service.set(kLevelsPerRead, u32{16}), IoStatus::ok);
  const host::HubMessageData levels = service.get(kLevels).data;
  Reader reader(levels);
  EXPECT_EQ(reader.read<u64>(), 16u);
  u64 last = 0;
  for (int i = 0; i < 16; ++i) {
    const auto level = reader.read<SoundLevel>();
    EXPECT_NEAR(level.level, 97, 0.5);
    if (i) {
      EXPECT_NEAR(static_cast<double>(level.time - last), 100'000, 1'000);
    }
    last = level.time;
  }
  EXPECT_EQ(reader.remaining(), 0u);
}

TEST_F(SoundExposure, CountsPeriodsWithoutAWorkingMicrophone) {
  microphone.is_stuck = true;
  start({.period = 1000, .duration = 500});
  machine.session.run_for(2500 * soc::kMillisecond);
  EXPECT_EQ(get(kMissedPeriodCount), 2u);
  EXPECT_EQ(microphone.clock_frequency(), 0u) << "which nobody hears";
  microphone.is_stuck = false;
  machine.session.run_for(2 * soc::kSecond);
  EXPECT_EQ(reported(), (std::vector<u16>{kNewLevel}));
  EXPECT_EQ(get(kMissedPeriodCount), 2u);
  ASSERT_EQ(service.set(kMissedPeriodCount, u32{7}), IoStatus::ok);
  EXPECT_EQ(get(kMissedPeriodCount), 0u);
}

// A measurement that runs when the pause is requested is completed first.
TEST_F(SoundExposure, HostCanPauseAndContinueTheMeasurement) {
  start({.period = 1000, .duration = 500});
  machine.session.run_for(1200 * soc::kMillisecond);
  EXPECT_NE(microphone.clock_frequency(), 0u);
  EXPECT_EQ(pause(0, 0, 1), IoStatus::bad_argument);
  EXPECT_EQ(pause(0, 9, 1), IoStatus::bad_argument);
  EXPECT_EQ(pause(1, 1, 1), IoStatus::bad_argument);
  ASSERT_EQ(pause(0, 1, 1), IoStatus::ok);
  machine.session.run_for(500 * soc::kMillisecond);
  EXPECT_EQ(reported().size(), 1u);
  for (int i = 0; i < 20; ++i) {
    machine.session.run_for(100 * soc::kMillisecond);
    EXPECT_EQ(microphone.clock_frequency(), 0u);
  }
  EXPECT_TRUE(reported().empty());
  EXPECT_EQ(get(kMissedPeriodCount), 2u);
  ASSERT_EQ(pause(0, 1, 0), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(reported().size(), 1u);
}

TEST_F(SoundExposure, IgnoresPeriodsWithSoundsOfTheWatch) {
  host::HubHaptics haptics{machine.driver};
  ASSERT_EQ(machine.controller.connect(), IoStatus::ok);
  machine.session.run_for(20 * soc::kMillisecond);
  ASSERT_EQ(haptics.load_firmware(host::audio_processor_firmware()), IoStatus::ok);
  start({.period = 1000, .duration = 500});
  machine.session.run_for(1200 * soc::kMillisecond);
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
  machine.session.run_for(500 * soc::kMillisecond);
  EXPECT_TRUE(reported().empty());
  EXPECT_EQ(get(kDisturbedPeriodCount), 1u);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(reported().size(), 1u);
}

// The haptics are still active when the measurement of a period ends. They must only disturb this period, not the next
// one.
TEST_F(SoundExposure, ContinuesWhenTheWatchIsSilentAgain) {
  host::HubHaptics haptics{machine.driver};
  ASSERT_EQ(machine.controller.connect(), IoStatus::ok);
  machine.session.run_for(20 * soc::kMillisecond);
  ASSERT_EQ(haptics.load_firmware(host::audio_processor_firmware()), IoStatus::ok);
  start({.period = 1000, .duration = 500});
  machine.session.run_for(1200 * soc::kMillisecond);
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_TRUE(machine.session.run_until([&] { return !microphone.clock_frequency(); }, soc::kSecond));
  ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
  EXPECT_EQ(get(kDisturbedPeriodCount), 1u);
  machine.session.run_for(1500 * soc::kMillisecond);
  EXPECT_EQ(get(kDisturbedPeriodCount), 1u);
  EXPECT_EQ(reported().size(), 1u);
}

TEST_F(SoundExposure, HostCanTraceTheMicrophonesPowerRequests) {
  constexpr u32 kAsked = 22;
  host::HubService& profile = machine.driver.service("profile");
  const ProfileConfiguration audio_events{11, 5, ProfileMode::set, 1, {}};
  ASSERT_EQ(profile.set(kProfileConfiguration, audio_events), IoStatus::ok);
  start({.period = 1000, .duration = 500});
  machine.session.run_for(1600 * soc::kMillisecond);
  std::vector<u32> requests;
  for (auto data = profile.get(kProfileRecords).data; !data.empty(); data = profile.get(kProfileRecords).data)
    for (Reader records(data); records.remaining();)
      if (const auto record = records.read<ProfileRecord>(); record.words[0] == kAsked)
        requests.push_back(record.words[3]);
  EXPECT_EQ(requests, (std::vector<u32>{0, 1, 2})) << "at once, with the next period, and at its end";
}

TEST_F(SoundExposure, UsesTheAWeightingCurve) {
  constexpr std::pair<double, double> kCurve[] = {
      {50, -30.2}, {100, -19.1}, {250, -8.6}, {1000, 0}, {4000, 1.0}};
  start({.period = 500, .duration = 300});
  for (const auto& [tone, weight] : kCurve) {
    frequency = tone;
    machine.session.run_for(soc::kSecond);
    EXPECT_NEAR(get<float>(kLastLevel), 97 + weight, 0.5) << tone << " Hz";
  }
}

TEST_F(SoundExposure, CanSimulateLevelsForTests) {
  start({.too_loud = 84, .period = 500, .duration = 100});
  ASSERT_EQ(service.set(kSimulatedLevel, u32{85}), IoStatus::ok);
  EXPECT_EQ(get(kSimulatedLevel), 0u);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(get<float>(kLastLevel), 85);
  EXPECT_EQ(reported(), (std::vector<u16>{kTooLoud}));
  ASSERT_EQ(service.set(kSimulatedLevel, u32{0}), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_NEAR(get<float>(kLastLevel), 97, 0.5);
}
}  // namespace
