#include "display/panel/panel.h"

#include <gtest/gtest.h>

#include <string>

#include "display/native/panel_link.h"
#include "display/platform/devices.h"
#include "kernel/native/forever.h"
#include "kernel/native/stopped.h"
#include "kit/formats/property_table.h"
#include "kit/services/driver.h"
#include "kit/work/event_source.h"

constinit KSQ_dev_handle power_control_window({0x7000'0000, 0x1000, 1});

namespace {
constexpr PanelRegister kOpen{0xB0, chip::kPanelUnlockKey}, kClose{0xB0, chip::kPanelLockKey};

template <typename Record>
constexpr Property record(const char* key, const Record& value) {
  return {key, std::as_bytes(std::span(&value, 1))};
}

struct PanelTest : testing::Test, NativePanelLink, PanelResetAndClock {
  PanelTest() {
    native_skip_static_destructors();
    expert.init(nullptr);
    set({{"target-need-extend-id", true}, {"target-need-dbvvp", true}, {"host-pwrdn-offset", 504}});
    set({record("mcs-unlock-sequence", kOpen), record("mcs-lock-sequence", kClose)});
    panel.starts_black = true;  // these tests change its brightness, but send no picture
    power_on_panel();
    released = chip.now() / soc::kMicrosecond + 1500;
  }
  void set(std::initializer_list<Property> properties) {
    const auto all = ZLKDictionary::initWithObjects({properties.begin(), properties.size()});
    for (const auto& [key, value] : *all) ignore(node.setProperty(key, value));
  }

  Panel make_panel() {
    return Panel(link, *this, expert, tag, read_panel_settings(node, kSmallPanelTiming, 0x1000).value());
  }

  static IoStatus set_brightness(Panel& driver, u32 level) {
    driver.set_next_brightness(level);
    return driver.write_brightness();
  }

  IoStatus assertReset(bool assert) override {
    panel.set(soc::MipiPanel::reset, assert);
    return IoStatus::ok;
  }
  IoStatus enableDispRefClock(bool on) override {
    panel.set(soc::MipiPanel::clock, on);
    return IoStatus::ok;
  }
  u64 getResetReleaseTime() const override { return released; }

  std::string sent(std::size_t from = 0) const {
    std::string text;
    for (std::size_t i = from; i < panel.packets.size(); ++i) {
      char byte[8];
      std::snprintf(byte, sizeof byte, "%02x:", panel.packets[i].type);
      text += byte;
      for (const u8 value : panel.packets[i].bytes) {
        std::snprintf(byte, sizeof byte, "%02x", value);
        text += byte;
      }
      text += ' ';
    }
    return text;
  }

  struct ServiceId : ZLKService {
    ServiceId() { init(nullptr); }
  } node;
  ZLKService expert;
  const ZLKString tag{"DisplayLarge"};
  u64 released = 0;
  soc::RegisterStorage controls;
  NativeRegisterWindow control_window{0x7000'0000, 0x1000, controls};
};

// The host can change the offset of the register that controls the panel's self-refresh, so the driver checks it.
TEST_F(PanelTest, IgnoresInvalidRegisterOffsets) {
  EXPECT_TRUE(make_panel().supportsPSR());
  for (const u32 offset : {1u, 0x1000u, 0xFFFF'FFFCu}) {
    set({{"host-pwrdn-offset", offset}});
    EXPECT_FALSE(make_panel().supportsPSR()) << offset;
  }
}

TEST_F(PanelTest, WakesAndStopsThePanelWithTheRequiredCommands) {
  Panel driver = make_panel();
  EXPECT_EQ(driver.handleStartLink(), IoStatus::ok);
  chip.run_for(soc::kMillisecond);
  EXPECT_EQ(sent(),
            "37:2000 14:b100 14:e000 05:1100 14:c400 14:c500 29:2a0000015f 29:2b000001ad 15:5320 05:2900 ");
  EXPECT_TRUE(panel.is_on() && model.has_continuous_clock());
  EXPECT_EQ(panel.window, (soc::MipiPanel::Window{0, 351, 0, 429}));

  EXPECT_EQ(set_brightness(driver, 851), IoStatus::ok);
  chip.run_for(soc::kMillisecond);
  EXPECT_EQ(panel.brightness(), 851u);

  const std::size_t start = panel.packets.size();
  driver.handleStopLink();
  EXPECT_EQ(sent(start), "05:2800 05:1000 ");
  EXPECT_FALSE(panel.is_on() || panel.is_awake() || model.is_up());
  EXPECT_EQ(panel.protocol_errors, std::vector<std::string>());
}

TEST_F(PanelTest, LimitsBrightnessToTheEncodingsRange) {
  const struct {
    u32 encoding, level;
    const char* packet;
  } cases[] = {{8, 200, "29:51c800 "},
               {8, 256, "29:51ff00 "},
               {10, 1022, "29:51ff02 "},
               {10, 8192, "29:51ff03 "},
               {11, 0x1234, "29:513412 "}};
  for (const auto& [encoding, level, packet] : cases) {
    set({{"backlight-level-encoding", encoding}});
    Panel driver = make_panel();
    EXPECT_EQ(driver.handleStartLink(), IoStatus::ok);
    const std::size_t start = panel.packets.size();
    EXPECT_EQ(set_brightness(driver, level), IoStatus::ok);
    chip.run_for(soc::kMillisecond);
    EXPECT_EQ(sent(start), packet) << level;
    driver.handleStopLink();
  }
}

TEST_F(PanelTest, ReadsThePanelsIdentityOnlyOnce) {
  {
    Panel driver = make_panel();
    EXPECT_EQ(driver.handleStartLink(), IoStatus::ok);
    driver.handleStopLink();
  }
  const auto byte = [&](const char* key, std::size_t place) {
    return static_cast<u32>(_ZLKDynamicCast<ZLKData>(expert.getPropertyByName(key))->bytes()[place]);
  };
  EXPECT_EQ(byte("raw-panel-id", 1), 0x97u);
  EXPECT_EQ(byte("extended-panel-id", 15), 'P');
  EXPECT_EQ(byte("color-accuracy-index", 0), 33u);
  EXPECT_EQ(byte("dbv-vpl", 0), 0x12u);
  EXPECT_EQ(byte("dbv-vph", 0), 0x43u);
  EXPECT_EQ(byte("dbv-vpdig", 0), 0x21u);
  panel.packets.clear();
  released = 0;
  Panel again = make_panel();
  EXPECT_EQ(again.handleStartLink(), IoStatus::ok);
  EXPECT_EQ(sent().substr(0, 16), "37:2000 05:1100 ");
  again.handleStopLink();
}

TEST_F(PanelTest, SendsTheWorkaroundForThePanelsVersion) {
  constexpr u32 kBuild = 1;
  set({{"target-require-1hzdtx-wa", true}, record("target-1hzdtx-build-id", kBuild)});
  Panel driver = make_panel();
  EXPECT_EQ(driver.handleStartLink(), IoStatus::ok);
  EXPECT_NE(sent().find("15:b05a 29:e702155958 15:b0ca 29:2a"), std::string::npos);
  EXPECT_EQ(panel.protocol_errors, std::vector<std::string>());
}

TEST_F(PanelTest, ReadsTheGlassSerialNumber) {
  set({{"target-need-cgsn", true}, {"cgsn-len", 9}, {"cgsn-offset", 3}});
  for (std::size_t i = 0; i < panel.glass_serial.size(); ++i) panel.glass_serial[i] = static_cast<u8>(i);
  Panel driver = make_panel();
  EXPECT_EQ(driver.handleStartLink(), IoStatus::ok);
  const auto serial = _ZLKDynamicCast<ZLKData>(expert.getPropertyByName("coverglass-serial-number"));
  ASSERT_TRUE(serial);
  ASSERT_EQ(serial->getLength(), 9u);
  EXPECT_EQ(serial->bytes()[0], std::byte{3});
  EXPECT_NE(sent().find("37:0c00 15:b05a 14:e400 15:b0ca 37:2000"), std::string::npos);
}

TEST_F(PanelTest, FailsIfThePanelDoesNotAnswer) {
  panel.is_silent = true;
  Panel driver = make_panel();
  EXPECT_EQ(driver.handleStartLink(), IoStatus::no_device);
  EXPECT_FALSE(panel.is_awake());
  driver.handleStopLink();
  panel.is_silent = false;
  EXPECT_EQ(driver.handleStartLink(), IoStatus::ok);
}

TEST_F(PanelTest, RepeatsAReadAfterADamagedAnswer) {
  model.errors = 1 << 5;
  Panel driver = make_panel();
  EXPECT_EQ(driver.handleStartLink(), IoStatus::ok);
  EXPECT_TRUE(panel.is_on());
  EXPECT_EQ(_ZLKDynamicCast<ZLKData>(expert.getPropertyByName("raw-panel-id"))->getLength(), 15u);
}

TEST_F(PanelTest, RestartedPanelDriverUsesThePreviousSupplyVoltage) {
  {
    Panel driver = make_panel();
    EXPECT_EQ(driver.setVSHValue(121), IoStatus::bad_argument);
    EXPECT_EQ(driver.setVSHValue(120), IoStatus::ok);  // the highest setting, which is already selected
    // The link is off, so the voltage is sent when it starts.
    EXPECT_EQ(driver.setVSHValue(50), IoStatus::ok);
    EXPECT_TRUE(panel.packets.empty());
  }
  Panel driver = make_panel();
  EXPECT_EQ(driver.handleStartLink(), IoStatus::ok);
  EXPECT_NE(sent().find("15:b05a 39:e5082132 15:b0ca 05:2900"), std::string::npos);
}

TEST_F(PanelTest, AppliesPostponedSettingsAfterSelfRefresh) {
  Panel driver = make_panel();
  EXPECT_EQ(driver.handleStartLink(), IoStatus::ok);
  for (int again = 0; again < 2; ++again) EXPECT_EQ(driver.enterPSR(), IoStatus::ok);
  EXPECT_FALSE(model.is_up());
  EXPECT_TRUE(panel.is_on());
  EXPECT_EQ(controls.get(504), 1u);
  for (const u32 level : {100, 200}) EXPECT_EQ(set_brightness(driver, level), IoStatus::ok);
  EXPECT_EQ(driver.setVSHValue(60), IoStatus::ok);
  for (int again = 0; again < 2; ++again) EXPECT_EQ(driver.exitPSR(), IoStatus::ok);
  EXPECT_TRUE(model.has_continuous_clock());
  EXPECT_EQ(controls.get(504), 0u);
  chip.run_for(soc::kMillisecond);
  EXPECT_EQ(panel.brightness(), 200u);
  EXPECT_EQ(panel.supply_voltage(), 60u);
  driver.handleStopLink();
  EXPECT_THROW(ignore(driver.setHIFAEnabled(true)), Stopped);

  released = 0;
  EXPECT_EQ(driver.handleStartLink(), IoStatus::ok);
  EXPECT_EQ(driver.enterPSR(), IoStatus::ok);
  driver.handleStopLink();  // without ending self-refresh first
  EXPECT_FALSE(panel.is_awake() || model.is_up());
  EXPECT_EQ(controls.get(504), 0u);
  EXPECT_EQ(panel.protocol_errors, std::vector<std::string>());
}

TEST_F(PanelTest, StaysDarkAfterARestartUntilABrightnessIsSet) {
  Panel driver = make_panel();
  EXPECT_EQ(driver.handleStartLink(), IoStatus::ok);
  EXPECT_EQ(set_brightness(driver, 200), IoStatus::ok);
  driver.handleStopLink();
  released = 0;
  EXPECT_EQ(driver.handleStartLink(), IoStatus::ok);
  EXPECT_EQ(driver.enterPSR(), IoStatus::ok);
  EXPECT_EQ(driver.exitPSR(), IoStatus::ok);
  EXPECT_EQ(panel.brightness(), 0u);
}

// The brightness is set by another thread, so it can change at any time while self-refresh begins.
TEST_F(PanelTest, AppliesABrightnessThatArrivesWhileSelfRefreshBegins) {
  Panel driver = make_panel();
  EXPECT_EQ(driver.handleStartLink(), IoStatus::ok);
  const auto thread = ZLKWorkloop::create("brightness");
  const auto requests = make<ZLKAsyncEventSource>();
  ignore(thread->addEventSource(requests));
  for (u32 delay = 0; delay < 40; ++delay) {  // microseconds
    const u32 level = 100 + delay;
    const auto set_level = [&] { ignore(set_brightness(driver, level)); };
    chip.schedule_after(delay * soc::kMicrosecond, [&] { ignore(requests->enqueue(set_level)); });
    EXPECT_EQ(driver.enterPSR(), IoStatus::ok);
    chip.run_for(soc::kMillisecond);
    EXPECT_EQ(driver.exitPSR(), IoStatus::ok);
    chip.run_for(soc::kMillisecond);
    EXPECT_EQ(panel.brightness(), level) << delay;
  }
  thread->removeEventSource(*requests);
}

TEST(PanelColours, PanelIdentityDeterminesTheParameterSet) {
  const struct {
    const char* tag;
    u8 second, first;
    u32 index;
  } cases[] = {{"DisplaySmall", 0x97, 0, 32},    {"DisplaySmall", 0x99, 0, 0},
               {"DisplayLarge", 0xC3, 0xA2, 34}, {"DisplayLarge", 0xC3, 0xA1, 31},
               {"DisplayLarge", 0xC6, 0, 0},     {"DisplayLarge", 0x98, 0xA2, 30},
               {"DispTargetWx72", 1, 2, 59},     {"DispTargetWx73", 1, 2, 0}};
  for (const auto& [tag, second, first, expected] : cases) {
    u32 index = 7;
    EXPECT_EQ(decodePanelIndex(ZLKString(tag), second, first, &index),
              expected ? IoStatus::ok : IoStatus::unsupported);
    EXPECT_EQ(index, expected) << tag;
  }
}
}  // namespace
