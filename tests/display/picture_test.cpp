// needs: images/dispfw
// The complete path of a swap: from the host's surfaces to the panel, and back to the host as a report.
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "display/protocol/registry_calls.h"
#include "display/registry/runtime_properties.h"
#include "host/display/panel_driver.h"

namespace {
constexpr u32 kWidth = 396, kHeight = 484;

struct DisplayOutput : testing::Test {
  explicit DisplayOutput(std::string_view boot_arguments = "") {
    machine.session.image.patches().set('bArg', boot_arguments);
    machine.session.boot();
    driver.connect();
    if (boot_arguments.empty()) wait_for_panel();
  }
  // Waits until the panel is on and no frame is under way. When the panel starts, the firmware creates a frame that
  // applies its settings. That frame ends up to four periods after the panel is on.
  void wait_for_panel() {
    machine.session.run_until([&] { return machine.panel.is_on(); });
    machine.session.run_for(5 * soc::DisplayPipe::kFramePeriod);
  }

  host::Surface noise(u32 width, u32 height) {
    const host::Surface surface = driver.allocate(width, height);
    for (u32 y = 0; y < height; ++y)
      for (u32 x = 0; x < width; ++x) surface.pixel(x, y) = static_cast<u32>(random());
    return surface;
  }
  // Makes a call that stops the image, and returns the image's last message.
  std::string reason_to_stop(u32 selector, u32 input_size) {
    try {
      driver.link.send_call(selector, std::vector<u8>(input_size), {});
      return "it did not stop";
    } catch (const host::ImageStopped& stopped) {
      return stopped.what();
    }
  }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  std::mt19937 random{1};
};

TEST_F(DisplayOutput, EverySwapIsReportedOnceAndInOrder) {
  std::vector<u32> colours;
  machine.pipe.on_picture = [&](const soc::Picture& picture) { colours.push_back(picture.at(0, 0)); };
  std::vector<u32> swaps;
  for (u32 i = 1; i <= 100; ++i) {
    swaps.push_back(driver.show({}, i));
    machine.session.run_for(random() % (2 * soc::DisplayPipe::kFramePeriod));
  }
  driver.wait(swaps.back(), 3 * soc::kSecond);
  soc::Time before = 0;
  for (const u32 swap : swaps) {
    const auto& [is_shown, time] = driver.completions.at(swap);
    EXPECT_TRUE(is_shown);
    EXPECT_GT(time, before);
    before = time;
  }
  ASSERT_EQ(colours.size(), swaps.size());
  for (u32 i = 0; i < colours.size(); ++i) EXPECT_EQ(colours[i], i + 1);
}

TEST_F(DisplayOutput, UnchangedPictureNeedsNoFrame) {
  driver.wait(driver.show({}, 5));
  u32 pictures = 0;
  machine.pipe.on_picture = [&](const soc::Picture&) { ++pictures; };
  EXPECT_TRUE(driver.wait(driver.show({}, 5)).is_shown);
  machine.session.run_for(3 * soc::DisplayPipe::kFramePeriod);
  EXPECT_EQ(pictures, 0u);
}

// Without a panel, tests with a thousand power changes take less time.
struct DisplayOutputWithoutPanel : DisplayOutput {
  DisplayOutputWithoutPanel() : DisplayOutput("gxv_vistub=1") {}
};

TEST_F(DisplayOutputWithoutPanel, NoSwapIsLostWhenThePowerChanges) {
  driver.link.answer(driver_calls::swap_done, [&](const SwapCompletion& done) {
    if (random() % 4 == 0) driver.show({});  // new swaps may arrive while a power change waits for this frame
    driver.complete(done.swap_id, done.is_shown);
  });
  u32 shown = 0;
  for (u32 i = 0; i < 1000; ++i) {
    if (random() % 3 == 0)
      driver.switch_power(random() % 2);
    else
      driver.show({});
    machine.session.run_for(random() % soc::DisplayPipe::kFramePeriod);
  }
  driver.switch_power(true);
  const u32 last = driver.show({});
  EXPECT_TRUE(driver.wait(last).is_shown);
  machine.session.run_for(soc::kSecond);
  for (const auto& [swap, completion] : driver.completions) shown += completion.is_shown;
  EXPECT_EQ(driver.completions.size(), driver.started_swaps);
  EXPECT_GT(shown, 100u);
}

TEST_F(DisplayOutput, PowerChangeWaitsOnlyForTheCurrentFrame) {
  const u32 under_way = driver.show({}, 1), waiting = driver.show({}, 2);
  driver.switch_power(false);
  EXPECT_TRUE(driver.completions.at(under_way).is_shown);
  EXPECT_FALSE(driver.completions.at(waiting).is_shown);
  driver.switch_power(true);
  driver.show({});
  const u32 last = driver.show({});
  driver.switch_power(true);  // the display is already on
  EXPECT_TRUE(driver.wait(last).is_shown);
}

TEST_F(DisplayOutput, DisplaysAFrameThatWasSubmittedBeforePowerOn) {
  driver.switch_power(false);
  const u32 first = driver.show({}, 0x123456);
  driver.switch_power(true);
  EXPECT_TRUE(driver.wait(first).is_shown);
  EXPECT_EQ(machine.pipe.picture.at(0, 0), 0x123456u);
}

// Swaps wait until the panel is on. The host can switch it off through the framebuffer, but also by putting the display
// to sleep, by switching the display's power off, or by stopping its link.
TEST_F(DisplayOutput, SwapsWaitUntilThePanelIsOn) {
  const auto is_on = [&] { return machine.panel.is_on(); };
  for (int again = 0; again < 3; ++again) {
    driver.switch_power(false);
    EXPECT_FALSE(machine.panel.is_on() || machine.panel.is_powered());
    driver.switch_power(true);
    EXPECT_TRUE(driver.wait(driver.show({}, 100 + again)).is_shown);
    EXPECT_TRUE(is_on());
  }
  host::PanelDriver panel(machine);
  EXPECT_EQ(panel.ramp_brightness(300, 0), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  const u32 brightness = machine.panel.brightness();
  EXPECT_GT(brightness, 0u);
  const auto by_sleep = [&](bool on) {
    if (on)
      panel.wake();
    else
      panel.sleep();
  };
  const auto by_power = [&](bool on) { EXPECT_EQ(panel.set_power(on), IoStatus::ok); };
  const auto by_link = [&](bool on) {
    if (!on) {
      EXPECT_EQ(panel.start(), IoStatus::ok);  // the host can only stop a link that it has started itself
    }
    EXPECT_EQ(on ? panel.start() : panel.stop(), IoStatus::ok);
  };
  const host::Surface picture = noise(100, 100);  // the panel would stay dark if there were no visible layer
  u32 colour = 5;
  for (const auto& enable : std::vector<std::function<void(bool)>>{by_sleep, by_power, by_link}) {
    enable(false);
    machine.session.run_for(100 * soc::kMillisecond);
    EXPECT_FALSE(is_on());
    const u32 swap = driver.show({{picture}}, colour++);
    machine.session.run_for(100 * soc::kMillisecond);
    EXPECT_FALSE(driver.completions.contains(swap));
    enable(true);
    EXPECT_TRUE(driver.wait(swap).is_shown);
    EXPECT_TRUE(is_on());
    machine.session.run_for(100 * soc::kMillisecond);
    EXPECT_EQ(machine.panel.brightness(), brightness);
  }
  const auto count_log_lines = [&](std::string_view text) {
    return std::ranges::count_if(machine.session.syslog.lines, [&](const host::LogLine& line) {
      return line.text.find(text) != std::string::npos;
    });
  };
  EXPECT_EQ(count_log_lines("display HPD asserted"), count_log_lines("display HPD removed") + 1);
  EXPECT_EQ(machine.panel.protocol_errors, std::vector<std::string>());
}

// The panel loses its picture when the host switches it off, but the host may send no other one, or only a part of it.
TEST_F(DisplayOutput, SendsTheWholePictureAgainAfterAPanelRestart) {
  host::PanelDriver panel(machine);
  EXPECT_EQ(panel.ramp_brightness(300, 0), IoStatus::ok);
  EXPECT_TRUE(driver.wait(driver.show({{noise(kWidth, kHeight)}})).is_shown);
  EXPECT_EQ(panel.set_power(false), IoStatus::ok);
  machine.session.run_for(soc::kSecond / 4);
  machine.pipe.updated_pixels = 0;
  EXPECT_EQ(panel.set_power(true), IoStatus::ok);
  EXPECT_TRUE(machine.session.run_until([&] { return machine.panel.brightness() != 0; }));
  EXPECT_EQ(machine.pipe.updated_pixels, kWidth * kHeight);  // the panel is dark until then
}

// During self-refresh, the panel keeps showing its picture while its link and the pipe are off.
TEST_F(DisplayOutput, PanelKeepsItsPictureDuringSelfRefresh) {
  const u32 always_on = static_cast<u32>(GXV::RuntimeProperty::enableAOT);
  EXPECT_TRUE(driver.wait(driver.show({}, 7)).is_shown);
  for (int again = 0; again < 2; ++again) {
    EXPECT_EQ(driver.link.call(host_calls::set_boolean, always_on, true), CallStatus());
    driver.enable(false);
    EXPECT_TRUE(machine.panel.is_on());
    EXPECT_FALSE(machine.link.is_up());
    machine.session.run_for(soc::kSecond);
    driver.enable(true);
    EXPECT_TRUE(driver.wait(driver.show({}, 8 + again)).is_shown);
    EXPECT_TRUE(machine.link.is_up());
  }
  EXPECT_EQ(machine.panel.protocol_errors, std::vector<std::string>());
}

TEST_F(DisplayOutput, HostCanMakeCallsWhileItHandlesAReport) {
  std::vector<u32> widths;
  driver.link.answer(driver_calls::swap_done, [&](const SwapCompletion&) {
    widths.push_back(driver.link.call(host_calls::display_width));
    if (widths.size() < 5) driver.show({});
    widths.push_back(driver.link.call(host_calls::display_width));
  });
  driver.show({});
  machine.session.run_until([&] { return widths.size() == 6; });
  EXPECT_EQ(widths, std::vector<u32>(6, kWidth));
}

TEST_F(DisplayOutput, ChangedPropertyTakesEffectWithoutASwap) {
  constexpr u32 kQosDebug = 63;
  constexpr u64 kRegister = 0x46140;
  driver.wait(driver.show({}, 0x123456));
  EXPECT_EQ(driver.link.call(host_calls::set_uint32, kQosDebug, 1), CallStatus());
  EXPECT_EQ(driver.link.call(host_calls::get_uint32, kQosDebug), 1u);
  EXPECT_EQ(machine.pipe.get(kRegister), 0u);
  u32 frames = 0;
  machine.pipe.on_picture = [&](const soc::Picture& picture) { frames += picture.at(0, 0) == 0x123456; };
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(machine.pipe.get(kRegister), 1u);
  EXPECT_EQ(frames, 1u);
  // This is the report about the swap. The host gets none about the frame that applies the changed property.
  EXPECT_EQ(driver.completions.size(), 1u);
}

TEST_F(DisplayOutput, InvalidLayersAreRefused) {
  constexpr CallStatus kInvalid{GXV_INVALID}, kUnknown{GXV_ERROR};
  const host::Surface good = noise(64, 64);
  const auto submit = [&](auto change) {
    host::DisplayDriver::Layer layer{good, {0, 0, 64, 64}, {0, 0, 64, 64}};
    change(layer);
    return driver.submit(driver.start_swap(), {layer});
  };
  EXPECT_EQ(submit([](auto&) {}), CallStatus());
  EXPECT_EQ(submit([](auto& layer) { layer.surface.description.format = 'none'; }), kInvalid);
  EXPECT_EQ(submit([](auto& layer) { layer.surface.description.bytes_per_row = 260; }), kInvalid);
  EXPECT_EQ(submit([](auto& layer) { layer.surface.description.size -= 1; }), kInvalid);
  EXPECT_EQ(submit([](auto& layer) { layer.source.x = 1; }), kInvalid);
  EXPECT_EQ(submit([](auto& layer) { layer.source = {16, 0, 0xFFFF'FFF0, 64}; }), kInvalid);
  EXPECT_EQ(submit([](auto& layer) { layer.destination.width = 257; }), kInvalid);
  EXPECT_EQ(driver.submit(12345, {}), kUnknown);
  const u32 swap = driver.show({});
  EXPECT_EQ(driver.submit(swap, {}), kUnknown);  // the same swap is submitted a second time
  driver.wait(swap);
  EXPECT_EQ(driver.completions.size(), 2u);
}

// A layer is only visible in its active regions. Their parts outside of the layer's source are ignored.
TEST_F(DisplayOutput, ActiveRegionsAreCroppedToTheirLayer) {
  constexpr u64 kRegionMask = 0x50094, kOrigin = 0x50098, kSize = 0x500A8;
  const host::Surface surface = noise(100, 100);
  GXVSwap swap{.swap_id = driver.start_swap(), .region_counts = {2}};
  swap.regions[0][0] = {-10, -20, 60, 50};
  swap.regions[0][1] = {-50, 0, 40, 40};
  ASSERT_EQ(driver.submit(swap, {{surface}}), CallStatus());
  EXPECT_TRUE(driver.wait(swap.swap_id).is_shown);
  EXPECT_EQ(machine.pipe.get(kRegionMask) & 0xF, 1u);
  EXPECT_EQ(machine.pipe.get(kOrigin), 0u);
  EXPECT_EQ(machine.pipe.get(kSize), 50u << 16 | 30);
}

// Pixels of passthrough formats are sent to the panel unchanged. The scaler would change them, and a layer that is only
// visible in a part of its area cannot bypass the scaler.
TEST_F(DisplayOutput, PassthroughLayerWithHiddenPartsIsRefused) {
  host::Surface surface = driver.allocate(kWidth, kHeight);
  surface.description.format = '===1';
  const auto submit = [&](const Rectangle& visible) {
    GXVSwap swap{.swap_id = driver.start_swap(), .region_counts = {1}};
    swap.regions[0][0] = visible;
    return driver.submit(swap, {{surface}});
  };
  EXPECT_EQ(submit({0, 0, kWidth, kHeight}), CallStatus());
  EXPECT_EQ(submit({0, 0, kWidth, kHeight / 2}), CallStatus{GXV_INVALID});
}

TEST_F(DisplayOutput, LogsAllErrorsOfAPassthroughLayerButNoneBehindIt) {
  host::Surface surface = driver.allocate(kWidth, kHeight);
  surface.description.format = '===1';
  EXPECT_EQ(driver.submit(driver.start_swap(), {{surface, {}, {1, 0, kWidth - 1, kHeight}},
                                                {driver.allocate(64, 64), {-1, 0, 64, 64}}}),
            CallStatus{GXV_INVALID});
  machine.session.run_for(soc::kMillisecond);
  const host::Syslog& log = machine.session.syslog;
  EXPECT_TRUE(log.has_line("passthrough layers must be fullscreen: (395, 484) != (396, 484)"));
  EXPECT_TRUE(log.has_line("passthrough layers cannot have dest offsets: (1, 0) != (0, 0)"));
  EXPECT_FALSE(log.has_line("srcRect.x (-1) less than zero"));
}

TEST_F(DisplayOutput, EventTraceDescribesTheLayersOfASwap) {
  const host::Surface back = driver.allocate(100, 200), front = driver.allocate(300, 150);
  host::Kdebug& trace = machine.session.kdebug;
  trace.start();
  machine.session.run_for(soc::kMillisecond);
  const u32 swap = driver.show({{back, {1, 2, 90, 180}, {3, 4, 90, 180}}, {}, {front}});
  driver.wait(swap);
  trace.request_new_events();
  machine.session.run_for(soc::kMillisecond);
  const auto pair = [](u32 low, u32 high) { return high << 16 | low; };
  const std::pair<u32, std::array<u32, 4>> cases[] = {
      {0x3180'010C, {swap, pair(1, 2), pair(90, 180), pair(3, 4)}},
      {0x3180'0110, {swap, pair(0, 0), pair(300, 150), pair(0, 0)}},
      {0x3180'001C, {swap, pair(back.description.id, front.description.id), 'BGRA', 'BGRA'}},
  };
  for (const auto& [id, arguments] : cases) {
    const auto event = std::ranges::find(trace.events, id, &KdebugEvent::id);
    ASSERT_NE(event, trace.events.end()) << std::hex << id;
    EXPECT_EQ(std::to_array(event->arguments), arguments) << std::hex << id;
  }
}

// The specified size of the surface exceeds the host's memory, but the pipe only reads the pixels. An invalid address
// of the swap's parameters is ignored.
TEST_F(DisplayOutput, ShowsASurfaceEvenIfItsByteSizeIsWrong) {
  host::Surface surface = driver.allocate(64, 64);
  surface.description.size = 0x7000'0000;
  const u32 id = driver.start_swap();
  EXPECT_EQ(driver.submit({.parameters = 0x100, .swap_id = id, .has_parameters = 1}, {{surface}}),
            CallStatus());
  EXPECT_TRUE(driver.wait(id).is_shown);
}

TEST_F(DisplayOutput, HostCallWithInvalidSizeStopsTheFirmware) {
  EXPECT_NE(reason_to_stop('A409', 7).find("ap_link: callback failed with: 0x5"), std::string::npos);
}
TEST_F(DisplayOutput, FirmwareAbortsIfTheHostMakesAnUnknownCall) {
  EXPECT_NE(reason_to_stop('A044', 0).find("link_rpc_lookup callback not found: 'A044'"), std::string::npos);
}
TEST_F(DisplayOutput, FirmwareAbortsIfTheHostReportsAnUnknownFunction) {
  EXPECT_NE(
      reason_to_stop('A300', 9).find("::allocate_record_callback(uint32_t, bool, uint32_t): invalid ID: 0"),
      std::string::npos);
}

// If the pipe reports a frame as too late, the image stops, which helps during bring-up. With a boot argument, the
// error is only logged.
TEST(PipeFaults, StopTheFirmwareUnlessABootArgumentIsSet) {
  constexpr u32 kUnderrun = 1 << 3;
  constexpr std::string_view kText = "GXV: display underrun [frame:5] [line:77]";
  for (const bool is_logged : {false, true}) {
    host::DisplayMachine machine;
    if (is_logged) machine.session.image.patches().set('bArg', "disable_display_underrun_panic=1");
    machine.session.boot();
    machine.driver.connect();
    std::map<std::string, u32> booleans;
    machine.driver.link.answer(driver_calls::set_boolean,
                               [&](const HostRegistryKey& key, u32 value) { booleans[key.data()] = value; });
    machine.pipe.set(0x46034, 5 << 16 | 77);
    machine.pipe.raise(kUnderrun);
    const auto run = [&] { machine.session.run_for(20 * soc::kMillisecond); };
    if (is_logged) {
      run();
      EXPECT_TRUE(machine.session.syslog.has_line(kText));
      EXPECT_EQ(booleans["underrun"], 1u);
    } else {
      EXPECT_THROW(run(), host::ImageStopped);
    }
  }
}

TEST(PipeFaults, FailedDecompressionIsLoggedOnce) {
  constexpr u64 kStatus = 0x50184;
  host::DisplayMachine machine;
  machine.session.image.patches().set('bArg', "disable_display_underrun_panic=1");
  machine.session.boot();
  host::DisplayDriver& driver = machine.driver;
  driver.connect();
  const host::Surface surface = driver.allocate(396, 484);
  const auto show = [&] { EXPECT_TRUE(driver.wait(driver.show({{surface}})).is_shown); };
  show();
  machine.pipe.set(kStatus, 1);
  show();
  show();
  EXPECT_EQ(std::ranges::count_if(machine.session.syslog.lines,
                                  [](const host::LogLine& line) {
                                    return line.text.find("GP decompression failure") != std::string::npos;
                                  }),
            1);
}
}  // namespace
