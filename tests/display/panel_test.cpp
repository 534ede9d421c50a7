// needs: images/dispfw
// The host controls the built-in panel: it switches the power, starts the link and changes the brightness.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/display/av_session.h"
#include "host/display/panel_driver.h"

namespace {
struct Display : host::DisplayMachine {
  explicit Display(std::string_view boot_arguments = "") {
    session.image.patches().set('bArg', std::string("gxv_vistub=1 ").append(boot_arguments));
    panel.starts_black = true;  // most tests change its brightness, but show no picture
    session.boot();
  }
  bool has_device() { return host::AvSession::find(sessions(39), "pyxav-device-zorc"); }
};

TEST(Panel, HasServicesOnlyWhileItHasPower) {
  Display display;
  host::PanelDriver panel(display);
  display.sessions(39).connect();
  for (int again = 0; again < 2; ++again) {
    EXPECT_EQ(panel.set_power(true), IoStatus::ok);
    EXPECT_TRUE(display.panel.is_powered());
    EXPECT_TRUE(display.session.run_until([&] { return display.has_device(); }));
    EXPECT_EQ(panel.set_power(false), IoStatus::ok);
    EXPECT_FALSE(display.panel.is_powered());
    EXPECT_TRUE(display.session.run_until([&] { return !display.has_device(); }));
  }
  EXPECT_EQ(display.panel.protocol_errors, std::vector<std::string>());
}

// The panel loses its power, and with it its services, while the host has stopped the endpoints.
TEST(Panel, PowerLossIsReportedWhenTheHostReconnects) {
  Display display;
  host::PanelDriver panel(display);
  display.sessions(39).connect();
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  EXPECT_TRUE(display.session.run_until([&] { return display.has_device(); }));
  EXPECT_EQ(panel.start(), IoStatus::ok);  // opens the panel's video interface, which the test does not close
  for (const u32 endpoint : {39, 41}) static_cast<void>(display.sessions(endpoint).link.stop());
  display.session.run_for(soc::kMillisecond);
  EXPECT_EQ(panel.set_power(false), IoStatus::ok);
  display.session.run_for(10 * soc::kMillisecond);
  display.sessions(39).link.start();
  EXPECT_TRUE(display.session.run_until([&] { return !display.has_device(); }));
}

// The panel's services must end even if the host has not closed them, and even while they show a test pattern.
TEST(Panel, EndsItsServicesWhenItLosesPower) {
  for (const char* const arguments : {"", "pyxav_bist_mode=1"}) {
    Display display(arguments);
    host::PanelDriver panel(display);
    display.sessions(39).connect();
    for (int again = 0; again < 2; ++again) {
      EXPECT_EQ(panel.set_power(true), IoStatus::ok);
      EXPECT_EQ(panel.start(), IoStatus::ok);
      EXPECT_TRUE(display.panel.is_on());
      EXPECT_EQ(panel.set_power(false), IoStatus::ok);
      EXPECT_TRUE(display.session.run_until([&] { return !display.has_device(); })) << arguments;
    }
    EXPECT_EQ(display.panel.protocol_errors, std::vector<std::string>());
  }
}

// The panel wakes once when it gets power. After that, it only starts and stops when the host requests it.
TEST(Panel, StartsAndStopsItsLinkOnRequest) {
  Display display("av_log_level=6");
  host::PanelDriver panel(display);
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  EXPECT_TRUE(display.panel.is_on());
  const std::size_t packets_before = display.panel.packets.size();
  EXPECT_EQ(panel.start(), IoStatus::ok);
  EXPECT_EQ(display.panel.packets.size(),
            packets_before);  // no packet was sent, because the link was already running
  for (int again = 0; again < 2; ++again) {
    EXPECT_EQ(panel.stop(), IoStatus::ok);
    EXPECT_FALSE(display.panel.is_on() || display.link.is_up());
    EXPECT_EQ(panel.start(), IoStatus::ok);
    EXPECT_TRUE(display.panel.is_on() && display.link.has_continuous_clock());
  }
  for (const char* const step : {"enableDispRefClock enable", "enableDispRefClock disable"})
    EXPECT_TRUE(display.session.syslog.has_line(step)) << step;
  EXPECT_EQ(display.panel.window, (soc::MipiPanel::Window{0, 395, 0, 483}));
  EXPECT_EQ(display.panel.protocol_errors, std::vector<std::string>());
}

TEST(Panel, KeepsRunningIfItIsPoweredOnTwice) {
  Display display;
  host::PanelDriver panel(display);
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  EXPECT_EQ(panel.start(), IoStatus::ok);
  const std::size_t switched = display.panel.switches.size();
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  EXPECT_TRUE(display.panel.is_on());
  EXPECT_EQ(display.panel.switches.size(), switched);
  EXPECT_EQ(display.panel.protocol_errors, std::vector<std::string>());
}

// If switching a supply or a control line fails, the panel still counts as present.
TEST(Panel, StartsAfterASupplyHasFailedOnce) {
  Display display("av_log_level=3");
  host::PanelDriver panel(display);
  for (const u32 key : {'rBK2', 'rLD5', 'gP08'}) {
    auto refused = display.controller.actions.extract(key);
    EXPECT_EQ(static_cast<u32>(panel.set_power(true)), 0xE008'0084) << key;
    display.controller.actions.insert(std::move(refused));
  }
  for (const char* const line :
       {"::start ret=0xe00002bc", "panelPowerSequence ret=e0080084", "enableDispRefClock ret=e0080084"})
    EXPECT_TRUE(display.session.syslog.has_line(line)) << line;
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  EXPECT_TRUE(display.panel.is_on());
}

// The command "SetPower" of the link's controller creates the link's device, but switches no supply.
TEST(Panel, StartsEvenIfItsLinkDriverWasCreatedBeforePowerOn) {
  constexpr u32 kSetPower = 8;
  Display display;
  host::PanelDriver panel(display);
  for (const bool is_first : {true, false}) {
    SCOPED_TRACE(is_first);
    host::AvSession controller(display.sessions(36), "pyxav-controller-zorc");
    EXPECT_EQ(controller.command(kSetPower, 32, [](AVRecord& fields) { fields.set(1, u64{1}); }).result(),
              IoStatus::ok);
    display.session.run_for(soc::kSecond / 10);
    EXPECT_EQ(panel.set_power(true), IoStatus::ok);
    EXPECT_EQ(panel.start(), IoStatus::ok);
    EXPECT_TRUE(display.panel.is_on());
    EXPECT_EQ(panel.set_power(false), IoStatus::ok);
  }
  EXPECT_EQ(display.panel.protocol_errors, std::vector<std::string>());
}

// The command "SetPower" of the link's controller creates the link's device. In this test, the host sends it before the
// framebuffer switches the panel's power on.
TEST(Panel, ShowsPicturesIfTheLinkWasPoweredBeforeThePanel) {
  constexpr u32 kSetPower = 8;
  host::DisplayMachine display;
  display.session.boot();
  display.sessions(36).connect();
  display.driver.connect();
  for (const bool is_off : {false, true}) {
    SCOPED_TRACE(is_off);
    if (is_off) display.driver.switch_power(false);
    host::AvSession(display.sessions(36), "pyxav-controller-zorc")
        .command(kSetPower, 32, [](AVRecord& fields) { fields.set(1, u64{1}); });
    display.session.run_for(soc::kSecond / 10);
    if (is_off) display.driver.switch_power(true);
    EXPECT_TRUE(display.driver.wait(display.driver.show({}, 0x123456)).is_shown);
    EXPECT_TRUE(display.session.run_until([&] { return display.panel.is_on(); }, soc::kSecond));
    EXPECT_FALSE(display.driver.link.call(host_calls::refresh_headless_display));
  }
}

// The level that is sent to the panel is 299 for 100 nits, and 492 for 300 nits.
TEST(Panel, ChangesItsBrightnessInSmallSteps) {
  Display display;
  host::PanelDriver panel(display);
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  EXPECT_EQ(panel.ramp_brightness(100, 0), IoStatus::ok);
  display.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(display.panel.brightness(), 299u);
  display.panel.packets.clear();
  EXPECT_EQ(panel.ramp_brightness(300, 1), IoStatus::ok);
  display.session.run_for(soc::kSecond + 100 * soc::kMillisecond);
  EXPECT_EQ(display.panel.brightness(), 492u);
  EXPECT_NEAR(static_cast<double>(display.panel.packets.size()), 60.6, 1);
  u32 before = 299;
  for (const auto& packet : display.panel.packets) {
    const u32 level = packet.bytes.at(1) << 2 | packet.bytes.at(2);
    EXPECT_GE(level, before);
    EXPECT_LT(level - before, 8u);
    before = level;
  }
}

// The panel loses its brightness whenever its link starts, so the firmware must set it again.
TEST(Panel, HasTheSameBrightnessAfterALinkRestart) {
  constexpr u32 k300Nits = 492;
  Display display;
  host::PanelDriver panel(display);
  const auto is_bright = [&] { return display.panel.brightness() == k300Nits; };
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  EXPECT_EQ(panel.start(), IoStatus::ok);
  EXPECT_EQ(panel.ramp_brightness(300, 0), IoStatus::ok);
  EXPECT_TRUE(display.session.run_until(is_bright));
  for (const bool loses_power : {false, true}) {
    EXPECT_EQ(panel.stop(), IoStatus::ok);
    if (loses_power)
      for (const bool on : {false, true}) EXPECT_EQ(panel.set_power(on), IoStatus::ok);
    EXPECT_FALSE(is_bright());
    EXPECT_EQ(panel.start(), IoStatus::ok);
    EXPECT_TRUE(display.session.run_until(is_bright)) << loses_power;
  }
}

TEST(Panel, IsReportedMissingIfItDoesNotAnswer) {
  Display display("av_log_level=3");
  host::PanelDriver panel(display);
  display.panel.is_silent = true;
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  EXPECT_FALSE(display.panel.is_on() || display.link.is_up());
  for (const char* const reason :
       {"receive long command error = 0xe00002d6", "Failed readPanelID ret=e00002c0",
        "cold boot startLink() failed, ret = 0xe00002c0"})
    EXPECT_TRUE(display.session.syslog.has_line(reason)) << reason;
  EXPECT_EQ(panel.start(), IoStatus::no_device);
  EXPECT_EQ(panel.set_power(false), IoStatus::ok);
}

// The host receives the possible rates of the panel's link and selects one that does not disturb its radio. The
// selection must be applied whenever the panel gets power.
TEST(Panel, UsesTheLinkRateThatTheHostSelected) {
  struct Row {
    u64 aggressor;
    u32 noise_width, unused;
  };
  Display display;
  host::PanelDriver panel(display);
  std::vector<Row> rows;
  std::vector<u16> flags;
  display.sessions(38).on_command = [&](u32, const Packet& packet) {
    flags.push_back(static_cast<u16>(packet.payload[2]) | static_cast<u16>(packet.payload[3]) << 8);
    std::vector<std::byte> record(packet.payload.begin(), packet.payload.end());
    AVRecord fields{std::span(record).subspan(sizeof(AVRecordHeader))};
    for (u32 i = 0; i < fields.get<u32>(2); ++i) rows.push_back(fields.get<Row>(3 + i));
    fields.set(0, IoStatus::ok);
    return host::DisplayAnswer{IoStatus::ok, record};
  };
  display.sessions(38).connect();
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  // The host has not reported yet that its service for link rates has started.
  EXPECT_EQ(panel.select_link_rate(1), IoStatus::unsupported);
  EXPECT_EQ(host::AvSession(display.sessions(38), "pyxav-sac-zorc").command(1, 0x10).result(), IoStatus::ok);
  ASSERT_TRUE(display.session.run_until([&] { return rows.size() == 6; }));
  EXPECT_EQ(rows[1].aggressor, 113'400'000u);
  EXPECT_EQ(flags, std::vector<u16>{1});  // 1: the list of rates makes the record longer than usual
  EXPECT_EQ(panel.select_link_rate(6), IoStatus::bad_argument);

  const auto has_rate = [&](double rate) {
    return display.session.run_until([&] { return display.link.lane_rate() == rate; });
  };
  // The panel wakes when it gets power, so the rate can be selected before the host starts the link.
  EXPECT_EQ(panel.select_link_rate(1), IoStatus::ok);
  EXPECT_EQ(panel.start(), IoStatus::ok);
  EXPECT_TRUE(has_rate(907.2e6));
  EXPECT_EQ(panel.set_power(false), IoStatus::ok);
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  EXPECT_EQ(panel.start(), IoStatus::ok);
  EXPECT_TRUE(has_rate(907.2e6));
}

// The host can send any packet through the session of the link's controller.
TEST(Panel, AnswersRawPacketsOfTheHost) {
  enum Command : u32 { kShortRead = 8, kLongRead = 9, kShortWrite = 10, kLongWrite = 11 };
  constexpr u8 kRead = 0x14, kIdentity = 0xB1, kShortPacket = 0x15, kLongPacket = 0x29;
  Display display;
  host::PanelDriver panel(display);
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  host::AvSession link(display.sessions(36), "pyxmipi-controller-zorc");

  const auto read = [&](Command command, u64 capacity) {
    return link.command(command, 0x80, [&](AVRecord& fields) {
      fields.set(4, kRead);
      fields.set(5, capacity);
      fields.set(6, kIdentity);
    });
  };
  using Bytes = std::array<u8, 15>;
  Bytes identity;
  std::ranges::copy(display.panel.identity, identity.begin());
  const auto answer = read(kLongRead, identity.size());
  EXPECT_EQ(answer.get<u64>(1), identity.size());
  EXPECT_EQ(answer.get<Bytes>(2), identity);
  EXPECT_EQ(answer.get<Bytes>(6), identity) << "the answer also replaces the request's parameters";
  EXPECT_EQ(read(kLongRead, 33).result(), IoStatus::bad_argument);
  EXPECT_EQ(read(kShortRead, 0).get<u16>(2), identity[0] | identity[1] << 8);

  const auto write = [&](Command command, u8 type, const std::array<u8, 3>& bytes) {
    const auto fill = [&](AVRecord& fields) {
      fields.set(1, type);
      fields.set(2, u64{bytes.size()});
      fields.set(3, bytes);
    };
    EXPECT_EQ(link.command(command, 0x50, fill).result(), IoStatus::ok);
    return display.panel.packets.back().bytes;
  };
  EXPECT_EQ(write(kShortWrite, kShortPacket, {0x53, 0x20}), (std::vector<u8>{0x53, 0x20}));
  EXPECT_EQ(write(kLongWrite, kLongPacket, {0x51, 0x40, 1}), (std::vector<u8>{0x51, 0x40, 1}));
}

// The firmware sends the link rates in a command. The host stops the endpoint before it has read this command, and
// answers it after restarting the endpoint.
TEST(Panel, HostReceivesUnreadLinkRatesAfterReconnecting) {
  constexpr u32 kHasStarted = 1;
  Display display("av_log_level=3");
  host::PanelDriver panel(display);
  host::DisplaySessions& rates = display.sessions(38);
  bool is_requested = false;
  rates.on_command = [&](u32, const Packet& packet) {
    is_requested = true;
    return host::DisplayAnswer{IoStatus::ok, {packet.payload.begin(), packet.payload.end()}};
  };
  rates.connect();
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  const host::AvSession radio(rates, "pyxav-sac-zorc");
  rates.link.enable_reading(false);
  radio.begin({.index = kHasStarted, .size = 16});
  display.session.run_for(10 * soc::kMillisecond);
  static_cast<void>(rates.link.stop());
  display.session.run_for(10 * soc::kMillisecond);
  EXPECT_FALSE(is_requested);
  rates.link.start();
  rates.link.enable_reading(true);
  EXPECT_TRUE(display.session.run_until([&] { return is_requested; }));
  display.session.run_for(10 * soc::kMillisecond);
  EXPECT_FALSE(display.session.syslog.has_line("Failed create aggressor for index 0! ret = 0xe00002d7"));
}

// Each host that connects must receive the link rates, even if an earlier host has already confirmed them.
TEST(Panel, ReportsItsLinkRatesEachTimeAHostConnects) {
  Display display;
  host::PanelDriver panel(display);
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  host::DisplaySessions& rates = display.sessions(38);
  u32 rate_reports = 0;
  rates.on_command = [&](u32, const Packet& packet) {
    ++rate_reports;
    return host::DisplayAnswer{IoStatus::ok, {packet.payload.begin(), packet.payload.end()}};
  };
  for (u32 host = 1; host <= 3; ++host) {
    rates.connect();
    EXPECT_EQ(host::AvSession(rates, "pyxav-sac-zorc").command(1, 0x10).result(), IoStatus::ok);
    EXPECT_TRUE(display.session.run_until([&] { return rate_reports == host; })) << host;
    display.session.run_for(10 * soc::kMillisecond);
    EXPECT_EQ(rate_reports, host);
  }
}

// The link rates can't be reported while the host has stopped the endpoint.
TEST(Panel, PostponesTheLinkRateReportWhileTheHostIsDisconnected) {
  Display display;
  host::PanelDriver panel(display);
  host::DisplaySessions& rates = display.sessions(38);
  u32 rate_reports = 0;
  rates.on_command = [&](u32, const Packet& packet) {
    ++rate_reports;
    return host::DisplayAnswer{IoStatus::ok, {packet.payload.begin(), packet.payload.end()}};
  };
  rates.connect();
  EXPECT_EQ(host::AvSession(rates, "pyxav-sac-zorc").command(1, 0x10).result(), IoStatus::ok);
  static_cast<void>(rates.link.stop());
  display.session.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  display.session.run_for(10 * soc::kMillisecond);
  rates.link.start();
  EXPECT_TRUE(display.session.run_until([&] { return rate_reports == 1; }));
  for (const bool on : {false, true}) EXPECT_EQ(panel.set_power(on), IoStatus::ok);
  display.session.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(rate_reports, 1u);
}

TEST(Panel, StaysOnWhileTheCoprocessorSleeps) {
  Display display;
  host::PanelDriver panel(display);
  for (const bool is_on : {false, true}) {
    EXPECT_EQ(panel.set_power(is_on), is_on ? IoStatus::ok : IoStatus::no_mapping);
    display.session.management.request_power(KSQ_POWER_SLEEP);
    ASSERT_TRUE(display.session.run_until([&] { return display.chip.core.is_off(); }));
    display.session.run_for(soc::kSecond);
    EXPECT_EQ(display.panel.is_on(), is_on);
    display.chip.start(chip::kRamAddress);
    ASSERT_TRUE(display.session.run_until(display.session.is_up));
  }
  EXPECT_EQ(panel.ramp_brightness(500, 0), IoStatus::ok);
  EXPECT_TRUE(display.session.run_until([&] { return display.panel.brightness() == 621; }));
}

// The service of the panel's supplies waits for the management controller. This must not block other services.
TEST(Panel, DisplayServicesRespondWhileThePanelWaitsForPower) {
  Display display;
  host::PanelDriver panel(display);
  display.system.connect();
  display.controller.hold_back_answers(true);
  const u16 number = host::AvSession(display.sessions(37), "pyxav-power-zorc")
                         .begin({.index = 0, .size = 32}, [](AVRecord& fields) { fields.set(1, u32{1}); });
  display.session.run_for(soc::kSecond);
  EXPECT_FALSE(display.panel.is_powered());
  EXPECT_EQ(display.system["system"].property("name").text, "system");
  display.controller.delay = 2 * soc::kMillisecond;
  display.controller.hold_back_answers(false);
  EXPECT_EQ(display.sessions(37).await_answer(number).status, IoStatus::ok);
  EXPECT_TRUE(display.panel.is_on());
  EXPECT_EQ(display.panel.protocol_errors, std::vector<std::string>());
}

TEST(Panel, LeaksNoMemoryWhenTheHostDisconnects) {
  Display display("av_controller_log_size=4");  // limits the event log, which would otherwise keep growing
  host::PanelDriver panel(display);
  display.system.connect();
  const auto use = [&](soc::Time timeout) {
    EXPECT_EQ(panel.set_power(true), IoStatus::ok);
    EXPECT_EQ(panel.start(), IoStatus::ok);
    EXPECT_EQ(panel.ramp_brightness(500, 0.01), IoStatus::ok);
    display.session.run_for(timeout);  // then the host disconnects while the brightness is changing
    for (const u32 endpoint : {41, 37}) display.sessions(endpoint).disconnect();
    for (const u32 endpoint : {37, 41}) display.sessions(endpoint).connect();
    EXPECT_EQ(panel.set_power(false), IoStatus::ok);
    display.session.run_for(100 * soc::kMillisecond);
    return display.firmware_object_count();
  };
  use(0);
  const u64 objects = use(0);
  for (soc::Time timeout = 0; timeout < 12 * soc::kMillisecond; timeout += 1700 * soc::kMicrosecond)
    EXPECT_EQ(use(timeout), objects) << timeout;
  EXPECT_EQ(display.panel.protocol_errors, std::vector<std::string>());
}
}  // namespace
