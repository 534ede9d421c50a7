// needs: images/dispfw
// The hardware blocks of the display pipe as the host sees them: registers, statistics and processing times.
#include <gtest/gtest.h>

#include <set>

#include "display/blocks/block_trace.h"
#include "display/blocks/statistics/light_record.h"
#include "display/colour/conversions.h"
#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"
#include "tests/display/surfaces.h"

namespace {
using GXV::RuntimeProperty;

struct PipeBlocks : testing::Test {
  void boot(const char* arguments = "") {
    machine.session.image.patches().set('bArg', arguments);
    machine.session.boot();
    driver.connect();
  }
  u32 reg(u64 offset) const { return static_cast<u32>(machine.pipe.get(offset)); }
  void show(u32 colour) { EXPECT_TRUE(driver.wait(driver.show({}, colour)).is_shown); }
  void set(RuntimeProperty id, bool value) {
    EXPECT_EQ(driver.link.call(host_calls::set_boolean, static_cast<u32>(id), value), CallStatus());
  }
  void set(RuntimeProperty id, u32 value) {
    EXPECT_EQ(driver.link.call(host_calls::set_uint32, static_cast<u32>(id), value), CallStatus());
  }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
};

TEST_F(PipeBlocks, AreProgrammedOneAfterAnother) {
  boot();
  // After these frames, most blocks have no more changes to write.
  for (u32 colour = 2; colour < 5; ++colour) show(colour);
  host::Kdebug& trace = machine.session.kdebug;
  trace.start();
  machine.session.run_for(soc::kMillisecond);
  trace.events.clear();
  const u32 swap = driver.show({}, 1);
  driver.wait(swap);
  trace.request_new_events();
  machine.session.run_for(soc::kMillisecond);
  constexpr u32 kBegins = 0x3180'01D5, kEnds = kBegins + 1;
  std::set<u64> blocks;
  std::optional<u64> current;
  for (const KdebugEvent& event : trace.events) {
    if ((event.id != kBegins && event.id != kEnds) || event.arguments[1] != swap) continue;
    const u64 block = event.arguments[0];
    if (event.id == kBegins) {
      EXPECT_FALSE(current);
      EXPECT_TRUE(blocks.insert(block).second) << block;
      current = block;
    } else {
      EXPECT_EQ(std::exchange(current, std::nullopt), block);
    }
  }
  EXPECT_GE(blocks.size(), 15u);
  EXPECT_TRUE(blocks.contains(static_cast<u64>(GXV::TracedBlock::pixel_compensation)));
}

// A host that compares pictures requests a checksum of each block's output.
TEST_F(PipeBlocks, ReportEqualChecksumsForEqualPictures) {
  boot();
  std::map<u32, SwapInfoBlobV2> reports;
  driver.link.answer(driver_calls::swap_done, [&](const SwapCompletion& done) {
    for (const SwapInfoBlobV2& info : std::span(done.infos).first(done.info_count))
      reports[info.frame.swap_id] = info;
    driver.complete(done.swap_id, done.is_shown);
  });
  std::array<u32, 11> wanted{};
  std::fill_n(wanted.begin(), 6, 1);
  driver.link.call(host_calls::enable_counters, wanted);
  set(RuntimeProperty::blendOutCSCMethod,
      kInvertColours);  // enables the colour manager, which is off by default
  const host::Surface surface = driver.allocate(64, 64);
  const auto sums_of = [&](u32 pixel, u32 background) {
    surface.pixel(63, 63) = pixel;
    const u32 swap = driver.show({{surface}}, background);
    driver.wait(swap);
    const auto& counters = reports.at(swap).counters;
    EXPECT_EQ(counters[3], driver.link.call(host_calls::read_block_status, 3, 0));
    return std::array{counters[0], counters[3], counters[4], counters[5]};
  };
  const auto first = sums_of(0xFF00'0000, 1), other_pixel = sums_of(0xFF00'0100, 1),
             other_background = sums_of(0xFF00'0000, 2), same = sums_of(0xFF00'0000, 1);
  EXPECT_EQ(first, same);
  EXPECT_EQ(first[0], other_background[0]);  // the layer's own checksum does not depend on the background
  for (u32 i = 0; i < first.size(); ++i) {
    EXPECT_NE(first[i], 0u);
    EXPECT_NE(first[i], other_pixel[i]) << i;
  }
  for (const u32 i : {1, 2, 3}) EXPECT_NE(first[i], other_background[i]) << i;
}

// The host uses this call to find the picture that the boot loader has left on the panel.
TEST_F(PipeBlocks, ReportTheDisplayedSurface) {
  boot();
  const host::Surface surface = driver.allocate(64, 32);
  driver.wait(driver.show({{surface}}));
  u32 format = 0, planes = 0;
  std::array<u64, 3> addresses{};
  std::array<u32, 3> bytes_per_row{};
  EXPECT_TRUE(driver.link.call(host_calls::read_boot_surface, &format, InOut<std::array<u64, 3>>{&addresses},
                               InOut<std::array<u32, 3>>{&bytes_per_row}));
  EXPECT_EQ(format, u32{'BGRA'});
  EXPECT_EQ(addresses[0], surface.memory.address);
  EXPECT_EQ(bytes_per_row[0], surface.description.bytes_per_row);
  EXPECT_TRUE(driver.link.call(host_calls::max_planes, &planes));
  EXPECT_EQ(planes, 2u);
  EXPECT_TRUE(driver.link.call(host_calls::is_running));
  driver.link.call(host_calls::write_control, 5);
  EXPECT_EQ(reg(0x48000), 5u);
}

// These boot arguments help to find out why frames are late.
TEST_F(PipeBlocks, PipeStopsOnHardwareEventsSelectedByBootArguments) {
  constexpr u64 kStops = 0x46138, kInterrupts = 0x45834, kTrigger = 0x2'1871'8000;
  soc::RegisterStorage trigger;
  machine.chip.core.add_device(kTrigger, 0x1000, trigger);
  boot("gxv_gate_on_underrun=1 gxv_gate_on_intr=0x408 gxv_piotr_ctl=3 gxv_piotr_f1=0x123456789 gxv_trgr=5");
  show(1);
  EXPECT_EQ(reg(kStops), 2u);
  EXPECT_EQ(reg(kInterrupts), 0x408u);
  for (const auto& [offset, value] :
       {std::pair{0xFB0u, 0xC5AC'CE55u}, {0, 1}, {0x20, 1}, {0x24, 0}, {0x28, 1}})
    EXPECT_EQ(trigger.get(offset), value) << offset;
  for (const char* const line :
       {"GXV: found boot-arg PIO trace configuration", "CTRL: 0x3", "FILTER[1]: 0x123456789",
        "Enable DU Display underrun Trigger: enable: 1 mask: 5"})
    EXPECT_TRUE(machine.session.syslog.has_line(line)) << line;
}

TEST_F(PipeBlocks, ComputeChecksumsOfEveryFrameIfABootArgumentRequestsIt) {
  boot("gxv_force_crcs=1");
  // The checksums are computed even if the host's driver disables all counters.
  driver.link.call(host_calls::enable_counters, {});
  const host::Surface surface = driver.allocate(396, 484);
  for (u32 i = 0; i < 3; ++i) driver.wait(driver.show({{surface}}, i));
  const u32 before = driver.link.call(host_calls::read_status);
  surface.pixel(5, 5) = ~0u;
  driver.wait(driver.show({{surface}}, 2, {5, 5, 1, 1}));
  EXPECT_NE(driver.link.call(host_calls::read_status), before);
  EXPECT_EQ(machine.pipe.updated_pixels, 396u * 484);  // the whole panel, not only the changed pixels
}

TEST_F(PipeBlocks, KeepTheBootLoadersGammaEncodingIfABootArgumentRequestsIt) {
  constexpr u64 kEncoding = 0x7D000, kLast = kEncoding + 4 * 1250;
  const auto expect_its_own = [&] {
    EXPECT_EQ(reg(kEncoding + 4 * 300), 7u);
    EXPECT_EQ(reg(kLast), 0x3000u);
  };
  machine.pipe.set(kEncoding + 4 * 300, 7);
  machine.pipe.set(kLast, 0x3000);
  boot("gxv_prc_tunable_engamma=1");
  show(1);
  expect_its_own();
  driver.switch_power(false);
  for (u64 offset = kEncoding; offset <= kLast; offset += 4) machine.pipe.set(offset, 0);
  driver.switch_power(true);
  show(2);
  expect_its_own();
}

// If the boot loader has assigned system type 2 to the display, the pipe's timing generator starts the frames by
// itself.
TEST_F(PipeBlocks, TimingGeneratorStartsFramesIfABootArgumentRequestsIt) {
  constexpr u64 kFrames = 0x48024;
  boot("gxv_system_type=2");
  show(1);
  EXPECT_EQ(reg(kFrames) >> 31, 1u);
  driver.switch_power(false);
  EXPECT_EQ(reg(kFrames) >> 31, 0u);
  driver.switch_power(true);
  show(2);
  EXPECT_EQ(machine.pipe.picture.at(0, 0), 2u);
}

TEST_F(PipeBlocks, ApplyTheTimingsBeforeThePanelSignalsItsFrames) {
  constexpr u64 kControl = 0x48024, kPanelSyncControl = 0x4882C;
  constexpr u32 kAppliesTimings = 0x4000, kEnabled = 0xF;
  boot();
  driver.switch_power(false);
  machine.pipe.logs = true;
  driver.switch_power(true);
  show(1);
  const auto first_write = [&](u64 offset, u32 mask) {
    return std::ranges::find_if(
        machine.pipe.writes, [=](const auto& write) { return write.offset == offset && write.value & mask; });
  };
  EXPECT_LT(first_write(kControl, kAppliesTimings), first_write(kPanelSyncControl, kEnabled));
  EXPECT_NE(first_write(kPanelSyncControl, kEnabled), machine.pipe.writes.end());
}

TEST_F(PipeBlocks, RetainThePanelSignalSettingsOfTheBootLoader) {
  constexpr u64 kPanelSyncControl = 0x4882C, kSize = 0x4802C, kSignalLine = 0x48050;
  constexpr u32 kLine = 7;
  for (const auto& [offset, value] :
       {std::pair{kPanelSyncControl, 0x1'0111u}, {kSize, 484u << 16 | 396}, {kSignalLine, kLine}})
    machine.pipe.set(offset, value);
  boot();
  show(1);
  EXPECT_EQ(reg(kPanelSyncControl), 0x1'0111u);
  EXPECT_EQ(reg(kSignalLine), kLine);
  driver.switch_power(false);
  EXPECT_EQ(reg(kPanelSyncControl) & 0xF, 0u);
  EXPECT_EQ(reg(kSignalLine), 0u);
  driver.switch_power(true);
  show(2);
  EXPECT_EQ(reg(kPanelSyncControl), 0x1'0111u);
  EXPECT_EQ(reg(kSignalLine), kLine);
}

// The settings that the boot loader has written to the pipe are restored whenever the pipe gets power.
TEST_F(PipeBlocks, RestoreTheBootLoadersSettingsAfterPowerOff) {
  constexpr u64 kConfiguration[] = {0x46094, 0x460C8}, kPattern = 0x7C010, kDither = 0x8201C,
                kSubpixels = 0x980C8, kAbgTables[] = {0xA001C, 0xA31FC}, kCompensation = 0xB0D00;
  constexpr u64 kSettings[] = {kConfiguration[0], kConfiguration[1], kPattern + 4 * 63, 0x7FBEC,
                               0x7FEF8 + 4 * 32,  kDither,           kSubpixels,        kAbgTables[0],
                               kAbgTables[1],     kCompensation};
  constexpr u32 kValue = 5;
  for (const u64 offset : kSettings) machine.pipe.set(offset, kValue);
  boot();
  show(1);
  driver.switch_power(false);
  for (const u64 offset : kSettings) machine.pipe.set(offset, 0);
  driver.switch_power(true);
  show(2);
  for (const u64 offset : kSettings) EXPECT_EQ(reg(offset), kValue) << std::hex << offset;
}

// The boot loader has enabled a filter, so more pixels than the changed ones are processed.
TEST_F(PipeBlocks, ProcessAMarginAroundTheChangedRegionForFilters) {
  constexpr u64 kFilter = 0x8C004, kProcessed = 0x458B4, kUpdated = 0x462BC;
  machine.pipe.set(kFilter, 1);
  boot();
  const host::Surface surface = filled(driver, 200, 200, 0x11'2233),
                      changed = filled(driver, 200, 200, 0x44'5566);
  const auto show_changed = [&](const Rectangle& part) {
    EXPECT_TRUE(driver.wait(driver.show({{changed, {}, {10, 20, 200, 200}}}, 0, part)).is_shown);
  };
  for (const u32 colour : {2, 1, 0})  // after a few frames, all blocks have power and have been used
    driver.wait(driver.show({{surface, {}, {10, 20, 200, 200}}}, colour));
  show_changed({40, 60, 16, 8});
  const auto top = [&](u64 offset) { return reg(offset) & 0xFFFF; };
  EXPECT_EQ(top(kProcessed) + 3, top(kUpdated));
  EXPECT_EQ(machine.pipe.picture.at(50, 80), 0x44'5566u);
  EXPECT_EQ(machine.pipe.picture.at(150, 80), 0x11'2233u);
}

TEST_F(PipeBlocks, ApplyTheHostsSettings) {
  constexpr u64 kQos = 0x46140, kModeFields = 0x48028, kActiveSize = 0x4603C, kDither = 0x80004,
                kAbg = 0xA0004, kHistogram = 0x84004;
  boot();
  show(1);
  const struct {
    const char* name;
    std::function<void()> change;
    u64 offset;
    u32 value;
  } changes[] = {
      {"quality of service", [&] { set(RuntimeProperty::qosDebug, 3u); }, kQos, 3},
      {"mode fields", [&] { driver.link.call(host_calls::set_component_order, 2, 7, 1); }, kModeFields,
       0x1E00},
      {"no dither", [&] { set(RuntimeProperty::enableDither, false); }, kDither, 2},
      {"dither", [&] { set(RuntimeProperty::enableDither, true); }, kDither, 3},
      {"no table", [&] { set(RuntimeProperty::enableABG, false); }, kAbg, 0},
      {"table", [&] { set(RuntimeProperty::enableABG, true); }, kAbg, 1},
  };
  for (const auto& [name, change, offset, value] : changes) {
    change();
    machine.session.run_for(3 * soc::DisplayPipe::kFramePeriod);  // changing a setting triggers a frame
    EXPECT_EQ(reg(offset), value) << name;
  }
  driver.link.call(host_calls::set_active_size, 100, 200);
  driver.link.call(host_calls::program_active_size);
  EXPECT_EQ(reg(kActiveSize), 100u << 16 | 200);
  EXPECT_EQ(reg(kHistogram) & 0x10, 0x10u);
}

TEST_F(PipeBlocks, MeasureThePicturesBrightnessInAreasThatTheHostDefines) {
  constexpr u32 kRecord = 24, kWhite = 4095;
  boot();
  const auto record = std::make_unique<GXVALSSConfig>();
  *record = {.version = 1, .window_count = 3, .channel_count = 4};
  record->windows[0] = {10, 20, 30, 10, 1};
  record->windows[1] = {200, 300, 5, 4, 1};
  record->windows[2] = {390, 480, 100, 100, 1};  // contains only 6 columns and 4 rows of the picture
  std::ranges::fill(record->coefficients, 64);
  EXPECT_EQ(driver.set_record(kRecord, *record), CallStatus());
  set(RuntimeProperty::enableAmbientLightSensorStatistics, true);
  show(0);
  driver.show({}, 0xFF'FFFF);
  for (u32 i = 0; i < 100 && !record->sums[1][0]; ++i) {
    machine.session.run_for(soc::kMillisecond);
    EXPECT_EQ(driver.get_record(kRecord, *record), CallStatus());
  }
  EXPECT_EQ(machine.pipe.picture.at(0, 0), 0u) << "The sums are read before the panel shows the picture.";
  for (const u32 channel : {1, 2, 3}) EXPECT_EQ(record->sums[channel][0], 300 * kWhite);
  EXPECT_EQ(record->sums[1][1], 320 * kWhite);
  EXPECT_EQ(record->sums[1][2], 344 * kWhite);
  EXPECT_NEAR(static_cast<double>(record->sums[0][0]), 300 * kWhite * 0.75, 3);
  record->window_count = 17;
  EXPECT_EQ(driver.set_record(kRecord, *record), CallStatus(GXV_INVALID));
}
}  // namespace
