// needs: images/dispfw
// Requests of the host's boot loader, which uses the display before the host's driver starts.
#include "host/display/boot_loader.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "chip/display.h"
#include "display/compensation/records.h"
#include "display/pipeline/panel/dimming_records.h"
#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"
#include "kit/system/commands.h"
#include "tests/display/surfaces.h"

namespace {
constexpr u32 kWidth = 396, kHeight = 484;

struct BootLoaderInterface : testing::Test {
  BootLoaderInterface() { machine.boot(); }
  host::Surface picture(u32 width, u32 height, u32 colour) {
    return filled(machine.driver, width, height, colour);
  }
  u32 shown(u32 x, u32 y) { return machine.pipe.picture.at(x, y); }
  bool has_line_beginning_with(std::string_view text) {
    const auto matches = [&](const host::LogLine& line) { return line.text.starts_with(text); };
    return std::ranges::any_of(machine.session.syslog.lines, matches);
  }

  host::DisplayMachine machine;
  host::BootLoader& loader = machine.boot_loader;
};

TEST(BootLoader, StartsTheDisplayForTheDriver) {
  host::DisplayMachine machine;
  machine.session.boot();
  EXPECT_EQ(machine.boot_loader.send(kBootGetTimingModes).status, IoStatus::error);
  EXPECT_FALSE(machine.boot_loader.get<BootDisplayDetectionAnswer>(kBootDetectDisplay).is_connected);
  host::DisplayLink& link = machine.driver.link;
  link.open();
  EXPECT_FALSE(link.call(host_calls::start_tarmac_gated));
  EXPECT_EQ(machine.boot_loader.start_display(), IoStatus::ok);
  EXPECT_TRUE(link.call(host_calls::start_tarmac_gated));
  EXPECT_TRUE(machine.driver.wait(machine.driver.show({}, 0xFFFFFF)).is_shown);
}

TEST(BootLoader, CanReadWhyTheDisplayDidNotStart) {
  host::DisplayMachine machine;
  machine.session.image.patches().set('bArg', "gxv_disable_display=1 ");
  machine.session.boot();
  EXPECT_EQ(machine.boot_loader.start_display(), IoStatus::error);
  const auto bytes = machine.session.variable("display_boot_failures", 1024).bytes;
  EXPECT_STREQ(reinterpret_cast<const char*>(bytes.data()),
               "Display disabled using boot-arg gxv_disable_display\n");
}

TEST_F(BootLoaderInterface, DisplaysASingleSurfaceImmediately) {
  EXPECT_EQ(loader.request(kBootSetSurface, loader.describe(picture(kWidth, kHeight, 0xFFFFFF))),
            IoStatus::ok);
  machine.session.run_for(soc::kSecond / 10);
  EXPECT_EQ(shown(0, 0), 0xFFFFFFu);
  EXPECT_EQ(shown(kWidth - 1, kHeight - 1), 0xFFFFFFu);
}

TEST_F(BootLoaderInterface, BuildsASwapLayerByLayer) {
  const host::Surface below = picture(kWidth, kHeight, 0), above = picture(100, 50, 0xFFFFFF),
                      replaced = picture(200, 200, 0xFFFFFF);
  EXPECT_EQ(loader.set_layer(0, below), IoStatus::error);  // no swap has been started
  const u32 swap = loader.get<BootSwapStartAnswer>(kBootBeginSwap).swap_id;
  EXPECT_NE(swap, 0u);
  EXPECT_EQ(loader.request(kBootBeginSwap), IoStatus::error);
  EXPECT_EQ(loader.set_layer(0, below), IoStatus::ok);
  EXPECT_EQ(loader.set_layer(1, replaced), IoStatus::ok);
  EXPECT_EQ(loader.set_layer(1, above, 10, 20), IoStatus::ok);
  EXPECT_EQ(loader.set_layer(3, above), IoStatus::error);
  EXPECT_EQ(loader.request(kBootEndSwap, BootSwapEnd{}), IoStatus::ok);
  EXPECT_EQ(loader.request(kBootWaitForSwap, BootSwapWait{.swap_id = swap, .mode = kUntilEnded}),
            IoStatus::ok);
  EXPECT_EQ(shown(10, 20), 0xFFFFFFu);
  EXPECT_EQ(shown(9, 20), 0u);
  EXPECT_EQ(shown(110, 20), 0u);

  const u32 next = loader.get<BootSwapStartAnswer>(kBootBeginSwap).swap_id;
  EXPECT_EQ(loader.set_layer(0, picture(kWidth, kHeight, 0x808080)), IoStatus::ok);
  EXPECT_EQ(loader.request(kBootEndSwap, BootSwapEnd{}), IoStatus::ok) << "a swap needs only one layer";
  EXPECT_EQ(loader.request(kBootWaitForSwap, BootSwapWait{.swap_id = next, .mode = kUntilEnded}),
            IoStatus::ok);
  EXPECT_EQ(shown(9, 20), 0x808080u);
  EXPECT_EQ(shown(10, 20), 0xFFFFFFu) << "the other layer is still displayed";
}

TEST_F(BootLoaderInterface, CanReplaceARefusedLayerBeforeEndingTheSwap) {
  const host::Surface below = picture(kWidth, kHeight, 0), above = picture(100, 50, 0xFFFFFF);
  EXPECT_NE(loader.get<BootSwapStartAnswer>(kBootBeginSwap).swap_id, 0u);
  EXPECT_EQ(loader.set_layer(0, below), IoStatus::ok);
  BootLayer refused{.index = 1, .surface = loader.describe(above)};
  refused.surface.encoding = 5;  // an unsupported encoding
  EXPECT_EQ(loader.request(kBootSetLayer, refused), IoStatus::error);
  EXPECT_EQ(loader.request(kBootEndSwap, BootSwapEnd{}), IoStatus::error);
  EXPECT_EQ(loader.set_layer(1, above), IoStatus::ok);
  EXPECT_EQ(loader.request(kBootEndSwap, BootSwapEnd{}), IoStatus::ok);
}

TEST_F(BootLoaderInterface, DisplaysTheNextSwapAfterARefusedOne) {
  EXPECT_NE(loader.get<BootSwapStartAnswer>(kBootBeginSwap).swap_id, 0u);
  // The lines are longer than the pipe supports.
  EXPECT_EQ(loader.set_layer(0, picture(8000, 10, 0)), IoStatus::ok);
  EXPECT_EQ(loader.request(kBootEndSwap, BootSwapEnd{}), IoStatus::error);
  const u32 swap = loader.get<BootSwapStartAnswer>(kBootBeginSwap).swap_id;
  EXPECT_NE(swap, 0u);
  EXPECT_EQ(loader.set_layer(0, picture(kWidth, kHeight, 0xFFFFFF)), IoStatus::ok);
  EXPECT_EQ(loader.request(kBootEndSwap, BootSwapEnd{}), IoStatus::ok);
  EXPECT_EQ(loader.request(kBootWaitForSwap, BootSwapWait{.swap_id = swap, .mode = kUntilEnded}),
            IoStatus::ok);
  EXPECT_EQ(shown(0, 0), 0xFFFFFFu);
}

// A request that waits until the displayed picture is replaced. The wait ends after at most 100 milliseconds.
struct WaitForNextPicture : BootLoaderInterface {
  WaitForNextPicture() {
    const u32 swap = loader.get<BootSwapStartAnswer>(kBootBeginSwap).swap_id;
    EXPECT_EQ(loader.set_layer(0, picture(kWidth, kHeight, 0xFFFFFF)), IoStatus::ok);
    EXPECT_EQ(loader.request(kBootEndSwap, BootSwapEnd{}), IoStatus::ok);
    EXPECT_EQ(loader.request(kBootWaitForSwap, BootSwapWait{.swap_id = swap, .mode = kUntilEnded}),
              IoStatus::ok);
    start = machine.chip.now();
    const u32 words[] = {0, 19, 32, 0, 0, 0, swap, 0, 100};
    wait = endpoint.send(
        0, {.category = PacketCategory::command, .type = 0xC0, .payload = std::as_bytes(std::span(words))});
  }

  host::DisplaySessions& endpoint = machine.sessions(35);
  soc::Time start = 0;
  u16 wait = 0;
};

TEST_F(WaitForNextPicture, TimesOutWithoutBlockingOtherRequests) {
  machine.system.connect();
  EXPECT_EQ(machine.system["system"].get_object(kGetServices).type, kPropertyDictionary);
  EXPECT_LT(machine.chip.now() - start, 50 * soc::kMillisecond);
  EXPECT_FALSE(endpoint.answers.contains(wait));
  EXPECT_EQ(endpoint.await_answer(wait).status, IoStatus::error);
  EXPECT_NEAR(static_cast<double>(machine.chip.now() - start) / soc::kMillisecond, 100, 5);
}

TEST_F(WaitForNextPicture, IsCancelledWhenTheHostReconnectsItsSession) {
  machine.session.run_for(10 * soc::kMillisecond);
  endpoint.connect();
  machine.session.run_for(200 * soc::kMillisecond);
  EXPECT_FALSE(endpoint.answers.contains(wait));
  EXPECT_TRUE(loader.get<BootDisplayDetectionAnswer>(kBootDetectDisplay).is_connected);
}

// While the host has stopped the endpoint, the firmware writes the answer into the ring, but does not notify the host.
TEST_F(WaitForNextPicture, SendsNoNotificationToAStoppedEndpoint) {
  machine.session.run_for(10 * soc::kMillisecond);
  static_cast<void>(endpoint.link.stop());
  u32 flags = ~0u;
  const auto receive = endpoint.link.on_record;
  endpoint.link.on_record = [&](const RingRecord& record) {
    flags = record.flags;
    receive(record);
  };
  machine.session.run_for(200 * soc::kMillisecond);
  EXPECT_FALSE(endpoint.answers.contains(wait));
  endpoint.link.start();
  EXPECT_TRUE(machine.session.run_until([&] { return endpoint.answers.contains(wait); }));
  constexpr u32 kSilently = 1, kAnswer = 4;
  EXPECT_EQ(flags, kAnswer | kSilently);
}

// The service that controls the display has a property with the power gates that it switches.
TEST_F(BootLoaderInterface, IgnoresAnUnknownPowerGate) {
  EXPECT_EQ(machine.sessions(35)["disp0-service"].set("power-gates", bytes_of(4711u)), IoStatus::ok);
  for (const bool on : {false, true})
    EXPECT_EQ(loader.request(kBootSetPower, BootPowerSetting{on}), IoStatus::ok);
  EXPECT_TRUE(loader.get<BootDisplayDetectionAnswer>(kBootDetectDisplay).is_connected);
}

TEST_F(BootLoaderInterface, TurnsTheConfiguredPowerGatesOnAndOff) {
  const auto set = [&](const char* key, auto value) {
    EXPECT_EQ(machine.sessions(35)["disp0-service"].set(key, bytes_of(value)), IoStatus::ok);
  };
  set("power-node-split", 1u);
  set("power-gates-disp0", std::array{123u, 4711u});
  const struct {
    u32 count;
    bool can_switch;
    std::string_view error = {};
  } cases[] = {
      {1, true},
      {2, true, "GXV: Error setting PS to 15 for node 0x1267!"},  // the first gate was switched
      {0, false, "GXV: 0 nodes found for power-gates-len-disp0"},
      {3, false,
       "GXV: power-gates-disp0 EDT entry missing / node_count mismatch - cannot control power from PYX!"},
  };
  for (const auto& [count, can_switch, error] : cases) {
    set("power-gates-len-disp0", count);
    for (const bool on : {false, true}) {
      EXPECT_EQ(loader.request(kBootSetPower, BootPowerSetting{on}), IoStatus::ok);
      EXPECT_EQ(machine.chip.power_manager.is_on(chip::kDisplayPipePowerRegister), on || !can_switch);
    }
    EXPECT_TRUE(has_line_beginning_with(error)) << error;
  }
}

TEST_F(BootLoaderInterface, LogsPacketsThatAreNotForTheBootLoader) {
  EXPECT_EQ(machine.sessions(35)["disp0-service"].command(16).status, IoStatus::unsupported);
  EXPECT_TRUE(has_line_beginning_with("validateInput: Bad packet type 16"));
}

TEST_F(BootLoaderInterface, FindsTheDisplayServiceAgainAfterReconnecting) {
  host::DisplaySessions& endpoint = machine.sessions(35);
  for (u32 i = 0; i < 3; ++i) {
    endpoint.connect();
    EXPECT_EQ(endpoint["disp0-service"].interface, 0u);
    EXPECT_TRUE(loader.get<BootDisplayDetectionAnswer>(kBootDetectDisplay).is_connected);
  }
}

TEST_F(BootLoaderInterface, ReadsAndSelectsTheModesOfTheDisplay) {
  machine.session.run_for(soc::kSecond);  // the panel's link starts during this time
  const auto detected = loader.get<BootDisplayDetectionAnswer>(kBootDetectDisplay);
  EXPECT_TRUE(detected.is_connected);
  const auto timings = loader.modes<BootTimingMode>(kBootGetTimingModes);
  const auto colours = loader.modes<BootColourMode>(kBootGetColourModes);
  ASSERT_EQ(timings.size(), detected.timing_modes);
  ASSERT_EQ(colours.size(), detected.colour_modes);
  EXPECT_EQ(timings[0].width, kWidth);
  EXPECT_EQ(timings[0].rate, 60u << 16);
  EXPECT_EQ(loader.request(kBootSetMode, BootDisplayModes{timings[0], colours[0]}), IoStatus::ok);
  BootDisplayModes unknown{timings[0], colours[0]};
  unknown.timing.width = 7;
  EXPECT_EQ(loader.request(kBootSetMode, unknown), IoStatus::error);
}

TEST_F(BootLoaderInterface, ReadsAndChangesSettings) {
  BootNamedProperty property{{.name = {"QoSDebug"}, .value = 5}};
  EXPECT_EQ(loader.request(kBootSetNamedProperty, property), IoStatus::ok);
  constexpr u32 kQosDebug = 63;
  EXPECT_EQ(loader.get<BootProperty>(kBootGetProperty, BootPropertyId{.id = kQosDebug}).value, 5u);
  BootPropertyName name{.name = {"QoS"}};
  EXPECT_EQ(loader.send(kBootGetNamedProperty, bytes_of(name)).status, IoStatus::error);
  EXPECT_EQ(loader.request(kBootSetProperty, BootProperty{.id = 200}), IoStatus::error);
  EXPECT_TRUE(has_line_beginning_with("applyProperty: setting property RuntimeProperty::UNKNOWN failed"));

  // The factor for the brightness of normal white, as a 16.16 number.
  BootParameter parameter{.id = 6, .values = {0x18000}, .count = 1};
  EXPECT_EQ(loader.request(kBootSetParameter, parameter), IoStatus::ok);
  parameter.count = 17;
  EXPECT_EQ(loader.request(kBootSetParameter, parameter), IoStatus::error);
}

template <typename Record>
struct [[gnu::packed]] BlockAndRecord {
  BootPipeBlockHeader block;
  Record record;
};
template <typename Record>
BlockAndRecord<Record> of_block(u32 type, const Record& record) {
  return {{.type = type, .length = sizeof record}, record};
}

TEST_F(BootLoaderInterface, ReadsAndWritesRecordsOfThePipesBlocks) {
  constexpr u32 kUniformity = 19, kRamp = 37, kCellsPerSide = 2;
  EXPECT_EQ(
      loader.request(kBootSetPipeBlock, of_block(kRamp, DimmingRampRecord{.version = 1, .steps_up = 7})),
      IoStatus::ok);
  const auto ramp = loader.get<BlockAndRecord<DimmingRampRecord>>(
      kBootGetPipeBlock, BootPipeBlockHeader{.type = kRamp, .length = sizeof(DimmingRampRecord)});
  EXPECT_EQ(ramp.record.steps_up, 7u);

  machine.driver.connect();  // the host's driver provides the memory for the record
  const host::Buffer grid = machine.session.memory.allocate(3 * kCellsPerSide * kCellsPerSide * sizeof(u32));
  const UniformityGridRecord record{.version = UniformityGridRecord::kVersion,
                                    .flags = UniformityGridRecord::kEnabled,
                                    .columns = {100},
                                    .rows = {100},
                                    .size = kCellsPerSide,
                                    .grid = grid.address,
                                    .grid_size = static_cast<u32>(grid.bytes.size())};
  grid.at<u32>(4) = 1 << 27;
  EXPECT_EQ(loader.request(kBootSetPipeBlock, of_block(kUniformity, record)), IoStatus::ok);
  grid.at<u32>(4) = 0;
  EXPECT_EQ(loader.request(kBootGetPipeBlockBuffer, of_block(kUniformity, record)), IoStatus::ok);
  EXPECT_EQ(grid.at<u32>(4), 1u << 27);
  EXPECT_EQ(loader.request(kBootGetPipeBlockBuffer, of_block(kRamp, ramp.record)), IoStatus::error);
}

TEST_F(BootLoaderInterface, RefusesInvalidRequests) {
  const BootSurface good = loader.describe(picture(kWidth, kHeight, 0));
  const auto show = [&](auto change) {
    BootSurface surface = good;
    change(surface);
    return loader.request(kBootSetSurface, surface);
  };
  EXPECT_EQ(show([](auto& surface) { surface.encoding = 5; }), IoStatus::error);
  EXPECT_EQ(show([](auto& surface) { surface.plane_count = 4; }), IoStatus::error);
  EXPECT_EQ(show([](auto& surface) { surface.transform = 6; }), IoStatus::error);
  EXPECT_EQ(show([](auto& surface) { surface.planes[0].address_format = 0; }), IoStatus::error);

  // The request lacks the parameter that selects on or off.
  EXPECT_EQ(loader.request(kBootSetPower), IoStatus::bad_argument);
  EXPECT_EQ(loader.request(kBootRequestCount), IoStatus::error);
  struct {
    u32 count = 3;
    std::byte resources[56] = {};
  } too_short;
  EXPECT_EQ(loader.request(kBootSetMemoryResources, too_short), IoStatus::bad_argument);
}

// Sends requests with random length and content. Most words are small numbers.
void send_nonsense(host::BootLoader& loader, bool switches_power) {
  std::mt19937 random(6);
  for (u32 i = 0; i < 1000; ++i) {
    const auto type = static_cast<BootRequestType>(random() % (kBootRequestCount + 1));
    if (type == kBootWaitForSwap) continue;  // nothing would end the wait, because no swap is displayed
    if (type == kBootSetPower && !switches_power) continue;
    std::vector<u32> words(random() % 80);
    for (u32& word : words) word = random() % 8 ? random() % 4 : static_cast<u32>(random());
    loader.send(type, std::as_bytes(std::span(words)));
  }
}

TEST_F(BootLoaderInterface, SurvivesRandomRequests) {
  send_nonsense(loader, true);
  // Switches the display on, unless a random request has already done this.
  ignore(loader.request(kBootSetPower, BootPowerSetting{true}));
  EXPECT_EQ(loader.request(kBootSetSurface, loader.describe(picture(kWidth, kHeight, 0xFFFFFF))),
            IoStatus::ok);
}

TEST(BootLoader, CanChangeSettingsBeforeTheDisplayStarts) {
  host::DisplayMachine machine;
  machine.session.boot();
  host::BootLoader& loader = machine.boot_loader;
  send_nonsense(loader, false);
  for (u32 id = 0; id < GXV::kRuntimePropertyCount; ++id)
    for (const u32 value : {200u << 16, 0u, 1u})
      loader.send(kBootSetProperty, bytes_of(BootProperty{.id = id, .value = value}));
  EXPECT_EQ(loader.start_display(), IoStatus::ok);
  EXPECT_TRUE(loader.get<BootDisplayDetectionAnswer>(kBootDetectDisplay).is_connected);
}
}  // namespace
