#include "display/blocks/dimming/pixel_compensation.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "display/native/pipe.h"
#include "kernel/native/clock.h"
#include "kernel/native/threads.h"
#include "kernel/native/timers.h"
#include "kernel/time/timer.h"

static bool is_forbidden;
bool gxv_get_boot_arg(const char*, void* out, u32) {
  if (is_forbidden) *static_cast<u32*>(out) = 1;
  return is_forbidden;
}

namespace {
using GXV::RuntimeProperty;
constexpr u32 kControl = 0xB0004, kStatus = 0xB0008, kDimming = 0xB001C, kGain = 0xB0020,
              kModulation = 0xB0024, kApplied = 0xB0030, kReset = 0xB0118, kLuma = 0xB0400;

struct Hardware : soc::RegisterStorage {
  u64 read(u64 offset, int width) override {
    return offset == kReset ? native_ticks < reset_end : RegisterStorage::read(offset, width);
  }
  void write(u64 offset, int width, u64 value) override {
    RegisterStorage::write(offset % VelkoRegisterStream::kImmediateWriteOffset, width, value);
  }
  u64 reset_end = 0;  // in ticks
};

struct PixelCompensation : testing::Test, GXV::UPBlock_PCC_v1::Processor {
  PixelCompensation() {
    is_forbidden = false;
    pipe.stream.init({window.base, window.size, 1});
    pipe.is_lcd = true;
    pipe.panel = &GXV::kPanelTypes[3];
    pipe.width = 396;
    pipe.height = 484;
  }
  GXVStatus set_power(bool on) override {
    if (status == GXV_OK) is_powered = on;
    return status;
  }
  void run() override { writes_before_run = hardware.writes.size(); }
  void start() {
    ASSERT_TRUE(block.did_boot());
    ASSERT_TRUE(block.did_power_on() && block.did_program_static());
  }
  GXVStatus show(GXV::UPBlock_PCC_v1::SurfaceKinds shown = {}) {
    return block.program_swap({}, shown, false);
  }
  u64 at(u32 offset) const { return hardware.get(offset); }
  bool is_on() const { return at(kControl) & 1; }

  NativePipe pipe;
  Hardware hardware;
  const NativeRegisterWindow window{0x2000'0000, 0x40'0000, hardware};
  GXV::UPBlock_PCC_v1 block{pipe, *this};
  const GXV::SwapRequest request{};
  GXV::ActiveRegion region{.request = request, .requested = {}};
  GXVStatus status = GXV_OK;
  bool is_powered = false;
  std::size_t writes_before_run = 0;  // number of recorded writes when the processor was started
};

TEST_F(PixelCompensation, StartsOnlyAfterItsProcessorIsPoweredOn) {
  start();
  EXPECT_EQ(show(), GXV_OK);
  EXPECT_TRUE(is_powered && !is_on() && !block.is_ready(region));
  EXPECT_EQ(show(), GXV_OK);
  EXPECT_TRUE(is_on() && block.is_ready(region));
  pipe.height = 480;
  EXPECT_FALSE(block.is_ready(region));  // partial updates are only possible on panels of the expected size

  hardware.logs = true;
  EXPECT_EQ(show(), GXV_OK);
  EXPECT_TRUE(hardware.writes.empty());  // nothing has changed

  hardware.set(kStatus, 1);
  EXPECT_EQ(pipe.properties.set(RuntimeProperty::enablePCC, 0), GXV_OK);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(show(), GXV_OK);
  EXPECT_TRUE(is_powered && !is_on());  // the processor is still working on the last frame
  hardware.set(kStatus, 0);
  EXPECT_EQ(show(), GXV_OK);
  EXPECT_FALSE(is_powered);

  status = GXV_NOT_READY;
  EXPECT_EQ(pipe.properties.set(RuntimeProperty::enablePCC, 1), GXV_OK);
  EXPECT_EQ(show(), GXV_ERROR);
}

TEST_F(PixelCompensation, DoesNotStartIfDisabledOrIfItsResetFails) {
  EXPECT_TRUE(block.did_boot() && block.did_power_on());
  native_while_blocked = native_expire_next_timer_call;
  const auto starts_if_reset_takes = [&](u64 microseconds) {
    hardware.reset_end = native_ticks + _ksq_timer_us_to_ticks(microseconds);
    return block.did_program_static();
  };
  EXPECT_TRUE(starts_if_reset_takes(15'000));
  EXPECT_FALSE(starts_if_reset_takes(20'000));
  hardware.reset_end = 0;
  is_forbidden = true;
  start();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(show(), GXV_OK);
  EXPECT_FALSE(is_powered || is_on());
}

// The host changes the settings while the processor runs.
TEST_F(PixelCompensation, RestartsItsProcessorAfterAllRegistersOfTheFrame) {
  start();
  for (int i = 0; i < 2; ++i) EXPECT_EQ(show(), GXV_OK);
  PCCConfigRecord record;
  EXPECT_EQ(block.get_config(record), GXV_OK);
  record.gain = 2 * PCCConfigRecord::kUnityGain;
  EXPECT_EQ(block.set_config(record), GXV_OK);
  hardware.logs = true;
  EXPECT_EQ(show(), GXV_OK);
  EXPECT_EQ(at(kGain), record.gain);
  EXPECT_EQ(writes_before_run, hardware.writes.size());
}

TEST_F(PixelCompensation, CompensatesForADimmedPicture) {
  start();
  constexpr struct {
    float dimming;
    u32 word;
  } kGains[] = {{0.5f, 8192}, {2, 4096}, {0.01f, 65535}};
  for (const auto& [dimming, word] : kGains) {
    block.set_gain(dimming);
    EXPECT_EQ(show(), GXV_OK);
    EXPECT_EQ(at(kGain), word) << dimming;
  }
  const bool is_locked = true;
  block.set_gain_lock(&is_locked);
  block.set_gain(0.5f);
  EXPECT_EQ(show(), GXV_OK);
  EXPECT_EQ(at(kGain), 65535u);
}

TEST_F(PixelCompensation, CompensatesForADimmedBacklight) {
  start();
  for (int i = 0; i < 2; ++i) EXPECT_EQ(show(), GXV_OK);
  block.set_dim(pipe.highest_brightness / 4);
  EXPECT_EQ(show(), GXV_OK);
  EXPECT_EQ(at(kDimming), 0x1'0000u);
  hardware.set(kApplied, 0x2'0000);  // the backlight is still changing
  block.int_handler(block.int_mask(), 0);
  EXPECT_EQ(pipe.published["GXVTestBacklightDimValue"], 0x8000u);

  EXPECT_EQ(at(kModulation), 0x1000u);
  EXPECT_EQ(pipe.properties.set(RuntimeProperty::requestPixelBacklightModulation, 1), GXV_OK);
  for (const bool has_graphics : {true, false}) {
    EXPECT_EQ(show({true, has_graphics}), GXV_OK);
    EXPECT_EQ(at(kModulation), has_graphics ? 0x1000u : 0x3000u);
  }
  EXPECT_EQ(pipe.properties.set(RuntimeProperty::enablePCCTrevane, 0), GXV_OK);
  EXPECT_EQ(show({true, false}), GXV_OK);
  EXPECT_EQ(at(kModulation), 0x1000u);
}

TEST_F(PixelCompensation, KeepsTheHostsSettingsWithoutPower) {
  start();
  for (int i = 0; i < 2; ++i) EXPECT_EQ(show(), GXV_OK);
  const auto record = std::make_unique<PCCConfigRecord>(), back = std::make_unique<PCCConfigRecord>();
  EXPECT_EQ(block.get_config(*record), GXV_OK);
  record->scale = 0x2'0001;
  record->luma[223] = 0x3'1234;
  record->has_luma = 1;
  record->modulation_gain = 0x800;  // less than the smallest permitted value
  record->lowest_gain = 0x1800;
  record->gain = 0x2000;
  const int requested_frames = pipe.requested_frames;
  EXPECT_EQ(block.set_config(*record), GXV_OK);
  EXPECT_GT(pipe.requested_frames, requested_frames);
  for (int cycle = 0; cycle < 2; ++cycle) {
    EXPECT_EQ(show(), GXV_OK);
    EXPECT_EQ(show(), GXV_OK);
    EXPECT_TRUE(is_on());
    EXPECT_EQ(at(0xB0C00), 0x8000'4000u);
    EXPECT_EQ(at(kLuma + 4 * 223), 0x3'1234u);
    EXPECT_EQ(at(kGain), 0x2000u);
    block.did_stop();
    EXPECT_FALSE(is_powered || is_on());
    block.will_power_off();
    hardware.clear();
    ASSERT_TRUE(block.did_power_on() && block.did_program_static());
  }
  EXPECT_EQ(block.get_config(*back), GXV_OK);
  record->modulation_gain = 0x1000;
  EXPECT_EQ(std::memcmp(back.get(), record.get(), sizeof *back), 0);
  record->version = 2;
  EXPECT_EQ(block.set_config(*record), GXV_INVALID);
}

TEST_F(PixelCompensation, RaisesTheLowestGainToOne) {
  constexpr u32 kLowestGain = 0xB0028, kOtherBits = 5u << 16;
  hardware.set(kLowestGain, kOtherBits);
  start();
  EXPECT_EQ(block.set_config({.version = 1, .lowest_gain = 0x800}), GXV_OK);
  EXPECT_EQ(show(), GXV_OK);
  EXPECT_EQ(at(kLowestGain), kOtherBits | 0x1000);
}

TEST_F(PixelCompensation, UsesTablesOnlyAfterTheHostHasProvidedThem) {
  constexpr u32 kStrength = 1 << 2, kFilter = 1 << 4, kTables = kStrength | kFilter;
  start();
  for (int i = 0; i < 2; ++i) EXPECT_EQ(show(), GXV_OK);
  EXPECT_TRUE(is_on());
  EXPECT_EQ(at(kControl) & kTables, 0u);
  const auto record = std::make_unique<PCCConfigRecord>();
  EXPECT_EQ(block.get_config(*record), GXV_OK);
  record->has_strength = record->is_filtered = 1;
  EXPECT_EQ(block.set_config(*record), GXV_OK);
  EXPECT_EQ(show(), GXV_OK);
  EXPECT_EQ(at(kControl) & kTables, kTables);
}

TEST(LumaCurve, HasEquallyManyEntriesForEachDoublingOfTheLight) {
  const LumaCurve curve = luma_curve(2);
  constexpr struct {
    u32 entry;
    double light;
  } kPlaces[] = {{0, 0},     {31, 31.0 / 2048}, {32, 1.0 / 64}, {48, 1.5 / 64},
                 {192, 0.5}, {208, 0.75},       {224, 1}};
  for (const auto& [entry, light] : kPlaces) EXPECT_NEAR(curve[entry], std::sqrt(light) * 0x1p18, 1) << entry;
}
}  // namespace
