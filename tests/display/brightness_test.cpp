// needs: images/dispfw
// Brightness control of the display: automatic by the ambient light, or by the host.
#include <gtest/gtest.h>

#include "display/ambient_light/commands.h"
#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"
#include "host/text.h"

namespace {
using host::to_display_bytes;
using namespace LTQ;

constexpr s32 fixed(double value) { return static_cast<s32>(value * 65536); }

struct Display : host::DisplayMachine {
  Display() {
    boot();
    sessions(42).connect();
    root();
  }
  const host::DisplaySession& root() { return sessions(42)["ltqroot-service"]; }

  template <typename Value>
  void send_command(CommandType command, const Value& value) {
    EXPECT_EQ(root().command(command, bytes_of(value)).status, IoStatus::ok) << command;
  }
  double nits() { return static_cast<double>(root().property("CurrentBrightness").number) / 65536; }
  bool is_finished() { return root().property("AODRampHasFinished").number; }
};

TEST(Brightness, FollowsTheAmbientLight) {
  Display display;
  display.send_command(kLTQCommandHostALSSample, HostLightSample{fixed(530), false});
  EXPECT_EQ(display.nits(), 0);  // automatic control is off, so the host still controls the brightness
  display.send_command(kLTQCommandAOTState, 1);
  display.send_command(kLTQCommandHostALSSample, HostLightSample{fixed(530), false});
  display.session.run_for(soc::kSecond / 10);
  EXPECT_GT(display.nits(), 0);
  EXPECT_LT(display.nits(), 85);
  display.session.run_for(2 * soc::kSecond);
  EXPECT_EQ(display.nits(), 85);
}

TEST(Brightness, RampsToTheHostsTarget) {
  Display display;
  display.send_command(kLTQCommandSetCurrentNits, fixed(100));
  display.send_command(kLTQCommandSetTargetNits, fixed(300));
  display.send_command(kLTQCommandTransitionRamp, fixed(2));
  EXPECT_FALSE(display.is_finished());
  const soc::Time start = display.chip.now();
  display.session.run_for(soc::kSecond);
  EXPECT_NEAR(display.nits(), 100 + 100.0 * (display.chip.now() - start) / soc::kSecond, 3);
  display.session.run_for(soc::kSecond + soc::kSecond / 10);
  EXPECT_EQ(display.nits(), 300);
  EXPECT_TRUE(display.is_finished());

  // A ramp can be cancelled at its current value.
  display.send_command(kLTQCommandSetTargetNits, fixed(0));
  display.send_command(kLTQCommandTransitionRamp, fixed(1));
  display.session.run_for(soc::kSecond / 2);
  display.send_command(kLTQCommandClearAODRamps, u8{1});
  const double stopped = display.nits();
  EXPECT_NEAR(stopped, 150, 10);
  EXPECT_TRUE(display.is_finished());
  display.session.run_for(soc::kSecond);
  EXPECT_EQ(display.nits(), stopped);
}

// The host may request another ramp at the moment when the previous one ends. The new ramp must then count as
// unfinished.
TEST(Brightness, DoesNotReportANewRampAsFinishedWhenTheOldOneEnds) {
  constexpr u32 kPanels = 492;
  Display display;
  soc::Time duration = 0;
  for (int microseconds = -40; microseconds < 10; microseconds += 2) {
    display.send_command(kLTQCommandSetTargetNits, fixed(100));
    display.send_command(kLTQCommandTransitionRamp, fixed(0));
    display.session.run_for(soc::kSecond / 20);
    display.send_command(kLTQCommandSetTargetNits, fixed(300));
    display.send_command(kLTQCommandTransitionRamp, fixed(0.03));
    const soc::Time start = display.chip.now();
    if (!duration) {
      ASSERT_TRUE(display.session.run_until([&] { return display.panel.brightness() == kPanels; }));
      duration = display.chip.now() - start;
    } else {
      display.session.run_for(duration + microseconds * soc::kMicrosecond);
    }
    display.send_command(kLTQCommandTransitionRamp, fixed(1));
    EXPECT_FALSE(display.is_finished()) << microseconds;
    display.send_command(kLTQCommandClearAODRamps, u8{1});
  }
}

// The host and the automatic control by ambient light take turns. Each continues from the current brightness. A value
// that the host has set stays until a new measurement of the ambient light requires a clearly different brightness.
TEST(Brightness, ChangesSmoothlyWhenHostOrSensorTakesOver) {
  constexpr u32 kHosts = 675, kRooms = 278,
                kBrightness = static_cast<u32>(GXV::RuntimeProperty::brightnessLevel);
  Display display;
  display.driver.connect();
  const auto set = [&](u32 nits) {
    display.driver.link.call(host_calls::set_fixed_point, kBrightness, nits << 16);
  };
  const auto expect_way = [&](u32 to, soc::Time time) {
    constexpr u32 kUnseen = 20;
    constexpr soc::Time kStep = 50 * soc::kMillisecond;
    const u32 from = display.panel.brightness();
    for (u32 before = from; time; time -= kStep) {
      display.session.run_for(kStep);
      const u32 now = display.panel.brightness();
      EXPECT_TRUE(from < to ? now >= before : now <= before) << before << " " << now;
      ASSERT_NEAR(now, before, kUnseen) << from << " to " << to;
      before = now;
    }
    EXPECT_NEAR(display.panel.brightness(), to, 1);
  };
  const auto set_light = [&](double lux) {
    display.send_command(kLTQCommandHostALSSample, HostLightSample{fixed(lux), false});
  };
  display.send_command(kLTQCommandAOTState, 1);
  for (u32 i = 0; i < 2; ++i) {
    set(600);
    display.session.run_for(soc::kSecond / 10);
    EXPECT_EQ(display.panel.brightness(), kHosts);
    set_light(530);
    expect_way(kRooms, 6 * soc::kSecond);

    // The host takes over in the middle of a ramp of the automatic control.
    set_light(30);
    display.session.run_for(soc::kSecond / 2);
    display.send_command(kLTQCommandSetTargetNits, fixed(600));
    display.send_command(kLTQCommandTransitionRamp, fixed(2));
    expect_way(kHosts, 3 * soc::kSecond);
  }
  set_light(30);
  display.session.run_for(soc::kSecond / 10);
  set(600);
  display.session.run_for(5 * soc::kSecond);
  EXPECT_EQ(display.panel.brightness(), kHosts);
}

// The wearer lowers the watch in the sun, and enters a dark room before the transition has ended.
TEST(Brightness, FollowsLightThatChangedDuringATransition) {
  Display display;
  display.send_command(kLTQCommandAOTState, 1);
  display.send_command(kLTQCommandSetTargetNits, fixed(500));
  display.send_command(kLTQCommandTransitionRamp, fixed(1));
  display.session.run_for(soc::kSecond / 2);
  display.send_command(kLTQCommandHostALSSample, HostLightSample{fixed(30), false});
  display.session.run_for(soc::kSecond / 2);
  EXPECT_GT(display.nits(), 400);
  display.session.run_for(6 * soc::kSecond);
  EXPECT_EQ(display.nits(), 16.5);
}

// The brightness that the host has set must stay, even if the coprocessor was about to change it.
TEST(Brightness, HostsValueOverridesAnAutomaticChangeInProgress) {
  constexpr u32 kHosts = 675, kBrightness = static_cast<u32>(GXV::RuntimeProperty::brightnessLevel);
  Display display;
  display.driver.connect();
  const auto set = [&] { display.driver.link.call(host_calls::set_fixed_point, kBrightness, 600u << 16); };
  display.send_command(kLTQCommandAOTState, 1);
  for (u32 microseconds = 0; microseconds < 10; ++microseconds) {
    set();
    display.session.run_for(soc::kSecond / 50);
    ASSERT_EQ(display.panel.brightness(), kHosts);
    display.send_command(kLTQCommandHostALSSample, HostLightSample{fixed(530), true});
    ASSERT_TRUE(display.session.run_until([&] { return display.panel.brightness() != kHosts; }));
    display.session.run_for(microseconds * soc::kMicrosecond);
    set();
    display.session.run_for(soc::kSecond / 10);
    EXPECT_EQ(display.panel.brightness(), kHosts) << microseconds;
  }
}

TEST(Brightness, IgnoresInvalidCommands) {
  Display display;
  const auto send = [&](u16 command, std::string_view payload) {
    return display.root().command(command, to_display_bytes(payload));
  };
  const auto echo = send(kLTQCommandPing, "hello");
  EXPECT_EQ(host::text_of(echo.data), "hello");
  for (const u16 command : {2681, int{kLTQCommandXTalkResult}, 6000})
    EXPECT_EQ(send(command, "").status, IoStatus::bad_argument) << command;
  display.send_command(kLTQCommandSetCurrentNits, fixed(100));
  for (const u16 command : {2683, 2684, 2685, 2686, 2687, 2688, 2689, 5414, 5415, 5513}) {
    EXPECT_EQ(send(command, "123").status, IoStatus::ok) << command;
    EXPECT_EQ(send(command, "").status, IoStatus::ok) << command;
  }
  CurveRecord curves[3] = {};
  curves[1].count = 7;  // one point more than the record can contain
  display.send_command(kLTQCommandCurveParams, curves);
  display.send_command(kLTQCommandTransitionRamp, fixed(-3));
  display.session.run_for(soc::kSecond / 10);
  EXPECT_TRUE(display.is_finished());
  EXPECT_EQ(display.nits(), 0);
}

// The factory's white point table assigns white points to brightness levels in the panel's own unit. When the host
// reads the table from the firmware, these levels are in nits instead.
TEST(Brightness, UsesThePanelsFactoryCalibration) {
  Display display;
  display.sessions(34).connect();
  const auto& expert = display.sessions(34)["pyxexpert-service"];
  const auto white_point = [&]() -> std::string {
    const auto table = expert.property("display-backlight-compensation-v1").text;
    return table.substr(4, 4);
  };
  // The entries are for levels up to 851, the panel's highest level.
  const std::string_view by_value("\0\0\0\3\3\x53\0\0aaaabbbbcccc", 20);
  EXPECT_EQ(expert.set("display-backlight-compensation", to_display_bytes(by_value)), IoStatus::ok);
  // Until the host has sent the measured brightness of the panel's highest level, this level stands for 1000 nits.
  EXPECT_EQ(white_point(), std::string("\x03\xE8\0\0", 4));
  const std::string_view measured("\0\0\0\1\2\x58\0\0\3\x53\0\0", 12);  // the highest level means 600 nits
  EXPECT_EQ(expert.set("OLED-backlight-calibration", to_display_bytes(measured)), IoStatus::ok);
  EXPECT_EQ(white_point(), std::string("\x02\x58\0\0", 4));
  EXPECT_EQ(expert.property("backlight-calibration-parameters")["lMaxPanel"].number, 65'536'000u);

  display.driver.connect();
  const u32 cap =
      display.driver.link.call(host_calls::get_uint32, static_cast<u32>(GXV::RuntimeProperty::blNitsCap));
  EXPECT_EQ(cap, 1000u << 16);
  display.driver.link.call(host_calls::set_fixed_point,
                           static_cast<u32>(GXV::RuntimeProperty::brightnessLevel), 100u << 16);
  display.session.run_for(soc::kSecond / 10);
  EXPECT_EQ(display.panel.brightness(), 377u);
  // Now the panel's highest brightness level means 1000 nits.
  const std::string_view measured_again("\0\0\0\1\3\xE8\0\0\3\x53\0\0", 12);
  EXPECT_EQ(expert.set("OLED-backlight-calibration", to_display_bytes(measured_again)), IoStatus::ok);
  display.session.run_for(soc::kSecond / 10);
  EXPECT_EQ(display.panel.brightness(), 299u);
  // The host can also limit the panel to 50 nits, with a dictionary that contains only "lMaxPanel". The limit applies
  // at once, although the picture stays the same.
  const std::string_view limit(
      "\x20\0\0\0backlight-calibration-parameters\xD3\0\0\0\1\0\0\x81\x09\0\0\x09lMaxPanel\0\0\0"
      "\x40\0\0\x84\0\0\x32\0\0\0\0\0",
      72);
  EXPECT_EQ(expert.command(kSetPropertyObject, to_display_bytes(limit)).status, IoStatus::ok);
  display.session.run_for(soc::kSecond / 10);
  EXPECT_EQ(display.panel.brightness(), 218u);
  EXPECT_FALSE(display.session.syslog.has_line("backlight-calibration-parameters load failed!"));

  const std::string_view of_another_version("\0\0\0\2\3\x53\0\0aaaabbbbcccc", 20);
  EXPECT_EQ(expert.set("display-backlight-compensation", to_display_bytes(of_another_version)), IoStatus::ok);
  EXPECT_THROW(expert.property("display-backlight-compensation-v1"), std::runtime_error);
}

// Developers check the factory's data with these lines.
TEST(Brightness, LogsEachStepOfACalibration) {
  host::DisplayMachine display;
  display.session.image.patches().set('name', "pyx");
  display.session.image.patches().set('bArg', "gxv_vistub=1 pyx-zlk-log=0x38 ltq_pyx_log_level=3");
  display.session.boot();
  display.sessions(34).connect();
  const auto log_of = [&](const char* key, std::string_view data) {
    display.session.syslog.lines.clear();
    EXPECT_EQ(display.sessions(34)["pyxexpert-service"].set(key, to_display_bytes(data)), IoStatus::ok);
    display.session.run_for(soc::kMillisecond);
    std::string text;
    for (const host::LogLine& line : display.session.syslog.lines)
      if (line.text.starts_with("[ZLK]")) text += line.text.substr(5);
    return text;
  };
  const std::string_view measured("\0\0\0\1\2\x58\0\0\3\x53\0\0\0\x64\0\0\0\x80\0\0", 20);
  EXPECT_EQ(log_of("OLED-backlight-calibration", measured),
            "loadCalibration: OLED-backlight-calibration length=20\n"
            "loadCalibration: Original maxNits= 1000 maxDBV= 851 minNits= 5 \n"
            "loadCalibration: major=0x1 minor=0x0\n"
            "loadCalibration: maxNits-maxDBV=600-851 \n"
            "loadCalibration: nits-dbv=100-128, i=0 \n"
            "loadCalibration: loop parsing maxNits= 600 maxDBV= 851 minNits= 100 \n"
            "loadCalibration: Calibrated maxNits= 600 maxDBV= 851 minNits= 100 \n"
            "loadAndExportWhitepointCorrectionTable2: display-backlight-compensation not found\n");
  EXPECT_EQ(log_of("display-backlight-compensation", std::string(24, 3)),
            "loadAndExportWhitepointCorrectionTable2: display-backlight-compensation length=24\n");
}

TEST(Brightness, HostCanReadTheStateOfBrightnessControl) {
  Display display;
  const auto state =
      host::read_property(display.root().send_command_with_large_answer(kLTQCommandDump, {}, 64 << 10).data);
  EXPECT_EQ(state["BrightnessUtil"]["class"].text, "BrightnessOLED");
  EXPECT_EQ(state["LTQServices"].members.size(), 6u);
}
}  // namespace
