#include "hub/audio/drivers/mca/stream.h"

#include <gtest/gtest.h>

#include "hub/audio/drivers/mca/serial_unit.h"
#include "hub/native/audio_registers.h"
#include "kernel/native/stopped.h"

namespace {
using enum AudioRegisterWindow;

struct McaStream : testing::Test {
  McaStream() {
    registers.clear();
    for (u32 i = 0; i < 4; ++i) registers[{serial_fifos, 0x4000 * i}] = 64 << 24;
    stuck = 0;
  }
  static u32 port(u32 index, u32 offset) { return registers[{serial_audio, 0x4000 * index + offset}]; }
  static u32 level(u32 domain) { return registers[{power_manager, domain}] & 0xF; }
  bool is_off() const {
    for (const u32 domain : {0x88010, 0x880A0, 0x88090, 0x880A8, 0x880B0})
      if (level(domain)) return false;
    return !port(0, 0x600) && !port(1, 0x600) && !port(1, 0) && !port(1, 0x100);
  }

  mca::StreamMasterClock master{.clock = 'mck1', .source = 'plla', .pins = 2, .frequency = 24'000'000};
  mca::StreamClock clock{.generator = 'ckg1', .divisor = 8, .pins = 3};
  mca::StreamFrameFormat frames{.generator = 'syn1', .source = 'ckg1', .flags = {0, 1}, .phases = {16, 48}};
  mca::StreamUnit units[3] = {
      {.unit = 'mc1b', .transmits = true, .pins = 2, .bits = 24, .channels = 3},
      {.unit = 'mc0a', .pins = 1, .sources = 4, .endian = 1, .bits = 16, .channels = 1, .delay = 2},
      {.unit = 'lc3a', .transmits = true, .pins = 2, .bits = 32, .channels = 0x1'0000'0001}};
  mca::Stream configuration{&master, &clock, &frames, units};
  MCAStream stream{configuration};
};

TEST_F(McaStream, StartsAllNeededUnitsAndStopsThemAgain) {
  ASSERT_EQ(stream.startData(true), IoStatus::ok);
  EXPECT_EQ(port(1, 0x500), 1u);
  EXPECT_EQ(port(1, 0x504), 1u | 3 << 6 | 1 << 10 | 7 << 12 | 2 << 16);
  EXPECT_EQ(port(1, 0x50C), ~0u);
  EXPECT_EQ(port(1, 0x510), ~3u);
  EXPECT_EQ(port(0, 0x204), 1u | 4 << 16);
  EXPECT_EQ(port(0, 0x20C), 2u);
  EXPECT_EQ((registers[{krov_serial, 0x800 * 3 + 0x30C}]), ~1u);
  EXPECT_EQ((registers[{serial_fifos, 3 * 0x4000}]), 8u | 2 << 5 | 16 << 16 | 64 << 24);
  EXPECT_EQ((registers[{serial_fifos, 0}]), 16u << 8 | 2 << 13 | 64 << 24);
  EXPECT_EQ(port(1, 0x608), 1u << 3);
  EXPECT_EQ(port(1, 0x60C), 1u << 6);
  EXPECT_EQ(port(1, 0x100), 0u) << "the clocks come later";

  ASSERT_EQ(stream.enableSyncClocks(true), IoStatus::ok);
  EXPECT_TRUE(stream.isClockGenEnabled() && stream.isMCLKEnabled());
  EXPECT_EQ(port(1, 0x004), 8u << 8);
  EXPECT_EQ(port(1, 0x104), 2u | 1 << 9);
  EXPECT_EQ(port(1, 0x108), 15u);
  EXPECT_EQ(port(1, 0x10C), 47u);
  EXPECT_EQ(port(1, 0x604), 0x201u);
  EXPECT_EQ(port(1, 0x600), 0xFu);
  EXPECT_EQ(port(0, 0x600), 6u);
  EXPECT_EQ(port(1, 0x100), 1u);

  MCAStream late(configuration);
  EXPECT_EQ(late.startData(true), IoStatus::busy);
  EXPECT_FALSE(late.isDataStarted());

  EXPECT_EQ(stream.enableSyncClocks(false), IoStatus::ok);
  EXPECT_EQ(stream.startData(false), IoStatus::ok);
  EXPECT_TRUE(is_off());
}

TEST_F(McaStream, FailedStartLeavesNothingOn) {
  stuck = clock_block_descriptor(ClockBlockId::krov).offset;
  EXPECT_EQ(stream.startData(true), IoStatus::timed_out);
  EXPECT_FALSE(stream.isDataStarted());
  EXPECT_TRUE(is_off());
  stuck = 0;
  EXPECT_EQ(stream.startData(true), IoStatus::ok);
  EXPECT_EQ(stream.startData(false), IoStatus::ok);
}

TEST_F(McaStream, RefusesUnsupportedConfigurations) {
  const auto refuses = [&](auto& field, u32 value) {
    const auto good = field;
    field = static_cast<std::remove_reference_t<decltype(field)>>(value);
    const bool is_refused = stream.startData(true) == IoStatus::bad_argument && is_off();
    field = good;
    return is_refused;
  };
  EXPECT_TRUE(refuses(units[0].bits, 20));
  EXPECT_TRUE(refuses(units[0].sources, 1));
  EXPECT_TRUE(refuses(units[1].sources, 16));
  EXPECT_TRUE(refuses(units[0].pins, 4));
  for (const u32 unit : {'mc2a', 'lc0c', 'lc6a'}) EXPECT_TRUE(refuses(units[0].unit, unit));
  EXPECT_TRUE(refuses(frames.phases[1], 0));
  EXPECT_TRUE(refuses(frames.source, 'ckg0')) << "not its clock";
  EXPECT_TRUE(refuses(clock.divisor, 0));
  EXPECT_TRUE(refuses(master.clock, 'mck2'));
  EXPECT_EQ(mca::getSerDesIndex('lc3a'), 10u);
  EXPECT_EQ(mca::getSerDesIndex('mc1b'), 3u);
  EXPECT_EQ(stream.startData(false), IoStatus::underrun);
}

TEST_F(McaStream, SerialUnitsRejectInvalidBitDepthsAndSources) {
  const auto is_valid = [&](u8 bits, u32 sources, bool transmits) {
    const mca::SerDesConfig unit{.bits = bits, .sources = sources, .channels = 1};
    return mca::serial_units[0].component_for_direction(transmits).isValidConfig(bytes_of(unit));
  };
  EXPECT_TRUE(is_valid(20, 15, false));
  EXPECT_TRUE(is_valid(20, 0, true));
  EXPECT_FALSE(is_valid(12, 0, true));
  EXPECT_FALSE(is_valid(16, 16, false));
  EXPECT_FALSE(is_valid(16, 1, true));
}

TEST_F(McaStream, FailuresStopTheFirmwareOnlyInDebugMode) {
  master.source = 'xi1 ';
  EXPECT_EQ(stream.enableMCLK(true), IoStatus::not_found);
  stream.setIsDebugEnabled(true);
  EXPECT_THROW(ignore(stream.enableMCLK(true)), Stopped);
}

TEST_F(McaStream, PinsCanOutputSignalsOfOtherBlocks) {
  master.clock = mca::kExternalMasterClockId;
  clock.generator = mca::kExternalSyncClocksId;
  configuration.frame_generator = nullptr;
  const mca::StreamUnit unit{.unit = mca::kExternalDataId, .transmits = true, .pins = 1};
  configuration.units = {&unit, 1};
  ASSERT_EQ(stream.enableMCLK(true), IoStatus::ok);
  ASSERT_EQ(stream.enableClockGen(true), IoStatus::ok);
  ASSERT_EQ(stream.startData(true), IoStatus::ok);
  EXPECT_EQ(port(1, 0x604), 15u << 8 | 7);
  EXPECT_EQ(port(1, 0x600), 7u);
  EXPECT_EQ(port(0, 0x600), 0xEu);
  EXPECT_EQ(port(0, 0x608), 1u << 15);
  EXPECT_EQ(stream.startData(false), IoStatus::ok);
  EXPECT_EQ(stream.enableClockGen(false), IoStatus::ok);
  EXPECT_EQ(stream.enableMCLK(false), IoStatus::ok);
  EXPECT_TRUE(is_off());
}

TEST_F(McaStream, CanUseAnExternalClock) {
  frames.source = 'i2s0';
  configuration.master_clock = nullptr;
  configuration.clock_generator = nullptr;
  ASSERT_EQ(stream.startData(true), IoStatus::ok);
  ASSERT_EQ(stream.enableSyncClocks(true), IoStatus::ok);
  EXPECT_EQ(port(1, 0x104), 7u | 1 << 9);
  EXPECT_EQ(port(1, 0x508), 1u) << "a bit later";
  EXPECT_FALSE(stream.isClockGenEnabled());
  EXPECT_EQ(stream.enableSyncClocks(false), IoStatus::ok);
  EXPECT_EQ(stream.startData(false), IoStatus::ok);
  EXPECT_TRUE(is_off());
}
}  // namespace
