// A television that describes its own modes and plays audio. The host reads the description and controls the
// television's video and audio links.
#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "display/av/base/messages.h"
#include "display/av/link/info_frame.h"
#include "display/av/link/link_record.h"
#include "host/display/av_session.h"
#include "host/display/machine.h"

namespace {
using host::AvSession;

enum Endpoint : u32 { kController = 36, kDevice = 39, kService = 40, kInterface = 41 };
enum ControllerCommand : u32 { kGetPower = 9, kWake = 10, kSleep = 11, kRestart = 12 };
enum VideoCommand : u32 {
  kPrepare = 8,
  kStart = 9,
  kDidStart = 10,
  kStop = 12,
  kComplete = 13,
  kSetTiming = 25,
  kSetColour = 26,
  kCopyTimings = 31
};
enum AudioCommand : u32 { kPrepareSound = 8, kStartSound = 9, kCopySounds = 18, kGetLatency = 22 };

const host::Property* find_timing(const host::Property& timings, u64 width, u64 height) {
  const auto found = std::ranges::find_if(timings.members, [&](const host::Property& timing) {
    return timing["HorizontalAttributes"]["Active"].number == width &&
           timing["VerticalAttributes"]["Active"].number == height && !timing["IsVirtual"].number;
  });
  return found == timings.members.end() ? nullptr : &*found;
}

struct Television : testing::Test, host::DisplayMachine {
  explicit Television(const char* boot_arguments = "") : DisplayMachine("tests/display/television") {
    session.image.patches().set('bArg', boot_arguments);
    session.boot();
    for (const u32 endpoint : {kController, kDevice, kService, kInterface}) sessions(endpoint).connect();
  }
  AvSession open(u32 endpoint, std::string_view name) { return {sessions(endpoint), name, 1}; }
  AvSession controller() { return open(kController, "pyxav-controller-zorc"); }
  AvSession video() { return open(kInterface, "pyxav-video-interface-zorc"); }
  AvSession audio() { return open(kInterface, "pyxav-audio-interface-zorc"); }
  // Starts the video with the given timing and the first colour mode that the timing supports.
  void start(u64 width, u64 height) {
    auto its = video();
    const host::Property timings = its.copy(kCopyTimings);
    const host::Property* const timing = find_timing(timings, width, height);
    ASSERT_TRUE(timing);
    EXPECT_TRUE((*timing)["IsPreferred"].number);
    ASSERT_FALSE((*timing)["ColorModes"].members.empty());
    const auto choose = [&](u32 command, const host::Property& element) {
      return its
          .command(command, 0x30,
                   [&](AVRecord& fields) {
                     fields.set(0, u8{3});
                     fields.set(1, element["ID"].number);
                   })
          .get<IoStatus>(2);
    };
    EXPECT_EQ(choose(kSetTiming, *timing), IoStatus::ok);
    EXPECT_EQ(choose(kSetColour, (*timing)["ColorModes"].members[0]), IoStatus::ok);
    for (const u32 step : {kPrepare, kStart, kDidStart})
      EXPECT_EQ(its.command(step, 0x120, [](AVRecord& fields) { fields.set(16, u8{3}); }).get<IoStatus>(17),
                IoStatus::ok);
  }
  bool has_interfaces() { return AvSession::find(sessions(kInterface), "pyxav-video-interface-zorc", 1); }
};

TEST_F(Television, UsesTheTimingsThatItDescribes) {
  controller().command(kWake, 16);
  start(1920, 1080);
  constexpr u32 kCopyAttributes = 33;
  EXPECT_EQ(video().copy(kCopyAttributes)["ProductAttributes"]["ProductName"].text, "LG TV");
  const auto description = open(kService, "pyxav-service-zorc").property("RegisterSets").members[0];
  EXPECT_EQ(description["RegisterSetData"].text.size(), 128u);
  const auto link = open(kDevice, "pyxav-device-zorc").property("Link");
  EXPECT_EQ(link["Video"]["Timing"]["HorizontalAttributes"]["Active"].number, 1920u);

  // All services above the transmitter are notified of the link's start, and forward the notification to the host.
  std::set<u32> messages;
  for (const auto& report : AvSession::find(sessions(kService), "pyxav-service-zorc", 1)->reports)
    messages.insert(Reader(std::span(report.data).subspan(sizeof(AVRecordHeader) + 16)).read<u32>());
  EXPECT_TRUE(messages.contains(kAvLinkStarting) && messages.contains(kAvLinkStarted));
}

TEST_F(Television, PlaysOnlyThePreparedAudioFormat) {
  controller().command(kWake, 16);
  auto its = audio();
  EXPECT_FALSE(its.copy(kCopySounds).members.empty());
  const auto run = [&](u32 step, u32 rate) {
    return its
        .command(step, 64,
                 [&](AVRecord& fields) {
                   fields.set(
                       0, AudioLinkData{.format = 1, .channels = 2, .sample_size = 16, .sample_rate = rate});
                 })
        .get<IoStatus>(3);
  };
  // The transmitter does not support this sample rate.
  EXPECT_EQ(run(kPrepareSound, 44'100), IoStatus::unsupported);
  EXPECT_EQ(run(kPrepareSound, 48'000), IoStatus::ok);
  EXPECT_EQ(run(kStartSound, 44'100), IoStatus::bad_argument);
  EXPECT_EQ(run(kStartSound, 48'000), IoStatus::ok);
  EXPECT_EQ(its.command(kGetLatency, 64).get<u32>(1), 42u);
  EXPECT_EQ(open(kDevice, "pyxav-device-zorc").property("Link")["Audio"]["LinkSampleRate"].number, 48'000u);
}

// The host does not stop the sound before the television is unplugged.
TEST_F(Television, SoundEndsWhenItIsUnplugged) {
  constexpr AudioLinkData kSound{.format = 1, .channels = 2, .sample_size = 16, .sample_rate = 48'000};
  const auto run = [&](u32 step) {
    return audio().command(step, 64, [&](AVRecord& fields) { fields.set(0, kSound); }).get<IoStatus>(3);
  };
  const auto plays = [&] {
    return !open(kDevice, "pyxav-device-zorc").property("Link")["Audio"].members.empty();
  };
  controller().command(kWake, 16);
  EXPECT_EQ(run(kPrepareSound), IoStatus::ok);
  EXPECT_EQ(run(kStartSound), IoStatus::ok);
  EXPECT_TRUE(plays());
  controller().command(kSleep, 16);
  EXPECT_FALSE(plays());
  controller().command(kWake, 16);
  EXPECT_FALSE(plays());
  EXPECT_EQ(run(kStartSound), IoStatus::bad_argument) << "not prepared";
}

TEST_F(Television, SoundDoesNotStartWhileItIsBeingUnplugged) {
  constexpr AudioLinkData kSound{.format = 1, .channels = 2, .sample_size = 16, .sample_rate = 48'000};
  const auto begin = [&](u32 step) {
    return audio().begin({.index = step, .size = 64}, [&](AVRecord& fields) { fields.set(0, kSound); });
  };
  controller().command(kWake, 16);
  sessions(kInterface).await_answer(begin(kPrepareSound));
  const u16 sleep = controller().begin({.index = kSleep, .size = 16});
  sessions(kInterface).await_answer(begin(kStartSound));
  sessions(kController).await_answer(sleep);
  EXPECT_TRUE(open(kDevice, "pyxav-device-zorc").property("Link")["Audio"].members.empty());
}

// The host simulates a monitor whose EDID has no extension, and therefore no audio formats.
struct TelevisionAsMonitor : Television {
  TelevisionAsMonitor() {
    constexpr u32 kCopyEdid = 9;
    controller().command(kWake, 16);
    edid = service.copy(kCopyEdid).text.substr(0, kEdidSize);
    --edid[126];  // number of extensions
    ++edid[127];  // checksum
  }
  void simulate_monitor() {
    constexpr u32 kSetVirtualEdidMode = 8;
    service.send_command_with_data(kSetVirtualEdidMode, 32, kEdidSize, [&](AVRecord& fields) {
      fields.set(0, u8{1});
      fields.set(1, kEdidSize);
      std::ranges::copy(std::as_bytes(std::span(edid)), fields.data(2, kEdidSize).begin());
    });
  }
  bool has_audio() { return AvSession::find(sessions(kInterface), "pyxav-audio-interface-zorc", 1); }

  static constexpr u32 kEdidSize = 128;
  AvSession service = open(kService, "pyxav-service-zorc");
  std::string edid;
};

TEST_F(TelevisionAsMonitor, WakesWithoutAnAudioInterface) {
  simulate_monitor();
  controller().command(kSleep, 16);
  controller().command(kWake, 16);
  EXPECT_TRUE(has_interfaces());
  EXPECT_FALSE(has_audio());
  const auto log = service.property("EventLog");
  EXPECT_EQ(log.members.back()["EventPayload"]["CommandStatus"].text, "0x00000000");
}

TEST_F(TelevisionAsMonitor, CanBeSimulatedWhileTheRealEdidIsBeingRead) {
  controller().command(kSleep, 16);
  const u16 wake = controller().begin({.index = kWake, .size = 16});
  session.run_for(15 * soc::kMillisecond);  // the first of two blocks has been read
  simulate_monitor();
  sessions(kController).await_answer(wake);
  session.run_for(100 * soc::kMillisecond);  // until the host has received the list of interfaces
  EXPECT_TRUE(has_interfaces());
  EXPECT_FALSE(has_audio());
}

TEST_F(Television, ReceivesInfoFramesFromTheHost) {
  auto service = open(kService, "pyxav-service-zorc");
  const auto run = [&](u32 command, u32 type, bool flag) {
    return service
        .command(
            command, 80,
            [&](AVRecord& fields) {
              fields.set(
                  0, InfoFrame{.type = type, .version = 2, .length = 3, .checksum = 0, .payload = {1, 2, 3}});
              fields.set(3, u8{flag});
            })
        .get<IoStatus>(4);
  };
  const auto frames = [&] { return open(kService, "pyxav-service-zorc").property("InfoFrames")["Upstream"]; };
  constexpr u32 kStartFrame = 20, kStopFrame = 21;
  EXPECT_EQ(run(kStartFrame, 0x82, false), IoStatus::ok);
  EXPECT_EQ(run(kStartFrame, 0x88, false), IoStatus::bad_argument);
  EXPECT_EQ(frames()["AVI"].text.size(), 3u);
  EXPECT_EQ(run(kStopFrame, 0x82, true), IoStatus::unsupported);
  EXPECT_EQ(run(kStopFrame, 0x82, false), IoStatus::ok);
  EXPECT_TRUE(frames().members.empty());
}

// When the transmitter restarts, the interfaces disappear for two seconds. When it is put to sleep, it loses its power,
// and the interfaces disappear until it wakes up.
TEST_F(Television, TransmitterPowersOffWhenPutToSleep) {
  const auto has_power = [&] { return controller().command(kGetPower, 32).get<u64>(1); };
  controller().command(kWake, 16);
  ASSERT_TRUE(session.run_until([&] { return has_interfaces(); }));
  controller().command(kRestart, 16);
  ASSERT_TRUE(session.run_until([&] { return !has_interfaces(); }));
  const soc::Time gone = chip.now();
  ASSERT_TRUE(session.run_until([&] { return has_interfaces(); }, 3 * soc::kSecond));
  EXPECT_NEAR(static_cast<double>(chip.now() - gone) / soc::kSecond, 2, 0.1);
  start(1920, 1080);
  session.run_for(15 * soc::kSecond);
  EXPECT_TRUE(has_power());

  controller().command(kSleep, 16);
  session.run_for(soc::kSecond);
  EXPECT_FALSE(has_interfaces());
  EXPECT_FALSE(has_power());
  const auto log = open(kService, "pyxav-service-zorc").property("EventLog");
  EXPECT_EQ(log.members.back()["EventPayload"]["Reason"].text, "Idle Power Off");
}

TEST_F(Television, TransmitterHasPowerWhileThePictureIsShown) {
  const auto has_power_later = [&] {
    session.run_for(11 * soc::kSecond);
    return controller().command(kGetPower, 32).get<u64>(1) != 0;
  };
  controller().command(kWake, 16);
  for (int i = 0; i < 2; ++i) {
    EXPECT_FALSE(has_power_later());
    start(1920, 1080);
    EXPECT_TRUE(has_power_later());
    for (const u32 step : {kStop, kComplete})
      video().command(step, 0x120, [](AVRecord& fields) { fields.set(16, u8{3}); });
  }
}

// The host uses the video and the audio interface, and closes them when it is notified that they end. The transmitter
// must then sleep without further delay, and the memory of all sessions must be freed.
TEST_F(Television, TransmitterSleepsSoonAfterTheHostClosedVideoAndAudio) {
  constexpr u32 kOpen = 6, kClose = 7, kMessage = 0, kSoundEnds = 1;
  system.connect();
  const auto begin_sleep = [&] {
    return AvSession(sessions(kController), "pyxav-controller-zorc", 1).begin({.index = kSleep, .size = 16});
  };
  const auto wait_for = [&](const char* name, u32 index) {
    return session.run_until([&] {
      const auto* const its = AvSession::find(sessions(kInterface), name, 1);
      return its && std::ranges::any_of(its->reports, [&](const host::DisplayReport& report) {
               return Reader(std::span(report.data).subspan(4)).read<u32>() == index;
             });
    });
  };
  // Counts the sessions and their threads, but not the event logs of the services.
  const auto count_sessions = [&] {
    u64 count = 0;
    for (const auto& record : system["system"].property("ZLKDiagnostics").members)
      if (const std::string& name = record["name"].text;
          name.ends_with("Interface") || name.ends_with("EPClient") || name == "ZLKWorkloop")
        count += record["count"].number;
    return count;
  };
  u64 objects = 0;
  for (u32 i = 0; i < 3; ++i) {
    controller().command(kWake, 16);
    for (AvSession its : {video(), audio()}) EXPECT_EQ(its.command(kOpen, 32).get<u64>(1), 1u);
    const soc::Time start = chip.now();
    const u16 sleep = begin_sleep();
    ASSERT_TRUE(wait_for("pyxav-audio-interface-zorc", kSoundEnds));
    audio().command(kClose, 16);
    ASSERT_TRUE(wait_for("pyxav-video-interface-zorc", kMessage));
    video().command(kClose, 16);
    EXPECT_EQ(sessions(kController).await_answer(sleep).status, IoStatus::ok);
    EXPECT_LT(chip.now() - start, soc::kSecond / 10);
    session.run_for(10 * soc::kMillisecond);
    EXPECT_FALSE(has_interfaces());
    const u64 before = std::exchange(objects, count_sessions());
    if (i) {
      EXPECT_EQ(objects, before);
    }
  }
}

struct VerboseLog : Television {
  VerboseLog() : Television("av_log_level=7 av_service_mask=0xFF av_video_interface_mask=0xFF") {}
};

TEST_F(VerboseLog, ShowsTheParsingOfTheTelevisionsEdid) {
  controller().command(kWake, 16);
  start(1920, 1080);
  EXPECT_TRUE(session.syslog.has_line("Processing CEA Extension v3"));
  EXPECT_TRUE(session.syslog.has_line("command=StartLink source=Upstream ret=0x00000000"));
  for (int i = 0; i < 2; ++i) controller().command(kRestart, 16);
  EXPECT_TRUE(session.syslog.has_line("restartInterfacesGated ret=0xe00002d5")) << "busy with the first one";
  EXPECT_TRUE(session.syslog.has_line("addInterfaceGated result=0"));
  const auto find = [&](std::string_view text) {
    return std::ranges::find_if(session.syslog.lines, [=](const host::LogLine& line) {
      return line.text.find(text) != std::string::npos;
    });
  };
  EXPECT_LT(find("PYXAVService::start result=1"), find("PYXAVDevice::start result=1"))
      << "the television's service starts when its transmitter registers";
}

struct TestPattern : Television {
  TestPattern() : Television("pyxav_bist_mode=1") {}
};

TEST_F(TestPattern, IsShownEvenIfTheHostDoesNotStartTheVideo) {
  controller().command(kWake, 16);
  session.run_for(100 * soc::kMillisecond);
  const auto link = open(kDevice, "pyxav-device-zorc").property("Link")["Video"];
  EXPECT_EQ(link["Mode"].text, "Master");
  EXPECT_EQ(link["Timing"]["VerticalAttributes"]["Active"].number, 1080u);
  const soc::Time start = chip.now();
  controller().command(kSleep, 16);
  EXPECT_LT(chip.now() - start, soc::kSecond / 10);
  session.run_for(10 * soc::kMillisecond);
  EXPECT_FALSE(has_interfaces());
}
}  // namespace
