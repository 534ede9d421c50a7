/*
 * Runs the parsers against simulated displays whose I2C memory is filled with built-in or damaged
 * EDIDs. Most tests go through processEDID and then compare the data, attributes and timings of
 * the sink; the last two call single parsers with small hand-made blocks. The simulated display
 * also counts reads, which makes the retries of copyEDID visible.
 */
#include "display/av/edid/edid.h"

#include <gtest/gtest.h>

#include "display/av/native/display.h"

namespace {
struct Edid : testing::Test, NativeDisplay {
  // The memory behind the I2C address that copyEDID reads. As a reference, it lets a test change
  // bytes that the next read will return.
  std::vector<u8>& edid = memories[0x50];

  void use(std::span<const u8> bytes) { edid.assign(bytes.begin(), bytes.end()); }
  // A view and not a copy, so writing to it damages the EDID itself. Block 1 exists only while the
  // EDID has its full 256 bytes.
  std::span<u8> block(u32 index) { return std::span(edid).subspan(index * 128, 128); }
  u64 product(const char* key) { return NativeDisplay::number(*sink.attributes.product_edid, key); }
};

TEST_F(Edid, ReadsTheDescriptionOfAMonitor) {
  use(built_in_edid(true));
  ASSERT_EQ(processEDID(sink), IoStatus::ok);
  EXPECT_EQ(text(*sink.attributes.product_edid, "ManufacturerID"), "GSM");
  EXPECT_EQ(text(*sink.attributes.product_edid, "ProductName"), "LG HDR 4K");
  EXPECT_EQ(product("LegacyManufacturerID"), 0x1E6Du);
  EXPECT_EQ(number("MaximumRefreshRate"), 61u);
  EXPECT_EQ(number("AspectRatio"), 15u);
  EXPECT_EQ(number("NativeFormatHorizontalPixels"), 3840u);
  EXPECT_EQ(number("HasHDMILegacyEDID"), 0u);
  EXPECT_EQ(number("SupportsPQEOTF"), 1u);
  EXPECT_EQ(physical_address, 0x1000u);

  const SinkDescription& data = sink.data;
  EXPECT_EQ(data.sink_type, kAvDisplayPort);
  EXPECT_EQ(data.limits.tmds_clock, 0u);  // the EDID limits the clock of HDMI links only
  EXPECT_TRUE(data.has_scdc);
  EXPECT_EQ(data.max_luminance >> 16, 603u);
  EXPECT_TRUE(has_bit(data.cea.depths_420, kDepth12));

  const auto* const native = timing(3840, 2160, 60);
  ASSERT_TRUE(native);
  EXPECT_TRUE(native->isPreferred());
  EXPECT_EQ(native->pixelClock(), 594'000'000u);
  const auto* const television = timing(1920, 1080, 60);
  ASSERT_TRUE(television);
  // The highest priority that a code of a CEA video block can get.
  EXPECT_EQ(television->preferredPriority(), 2000u);
  EXPECT_TRUE(television->isFractionalRate());
}

TEST_F(Edid, ReadsTheLimitsOfATelevision) {
  use(built_in_edid(false));
  ASSERT_EQ(processEDID(sink), IoStatus::ok);
  // Shows that the HDMI block was found, since assume_dvi had set the type to DVI before.
  EXPECT_EQ(sink.data.sink_type, kAvHdmi);
  // Above 165 and below 340 MHz, so it is the reported value without a correction: 45 steps of 5
  // MHz.
  EXPECT_EQ(sink.data.limits.tmds_clock, 225'000'000u);
  EXPECT_EQ(number("HasHDMILegacyEDID"), 1u);
  EXPECT_TRUE(timing(1920, 1080, 50));
}

TEST_F(Edid, InvalidBlocksDoNotAffectOthers) {
  const struct {
    const char* what;
    std::function<void()> damage;
    IoStatus status;
    // Only the intact single block gives DVI. A damaged or missing extension might have contained
    // HDMI data, and without a base block the blocks are not processed at all.
    u32 sink_type;
    // Bad content is read three times, an I2C error once. A wrong sum in the extension therefore
    // takes 1 + 3 = 4 reads, a missing extension 1 + 1 = 2.
    u32 reads;
  } cases[] = {
      {"whole", [] {}, IoStatus::ok, kAvHdmi, 2},
      {"wrong sum behind", [&] { ++block(1)[9]; }, IoStatus::ok, kAvHdmi, 4},
      {"nothing behind", [&] { edid.resize(128); }, IoStatus::ok, kAvHdmi, 2},
      {"one block",
       [&] {
         // Removes the announced extension. The sum has to be corrected, or the block would be
         // rejected before its content matters.
         block(0)[126] = 0;
         correct_checksum(block(0));
       },
       IoStatus::ok, kAvDvi, 1},
      {"wrong sum", [&] { ++block(0)[9]; }, IoStatus::unknown, kAvHdmi, 3},
      {"all zeros", [&] { std::ranges::fill(block(0), u8{0}); }, IoStatus::unknown, kAvHdmi, 3},
      {"silent", [&] { edid.clear(); }, IoStatus::io_error, kAvHdmi, 1},
  };
  for (const auto& each : cases) {
    // Each case starts with an undamaged copy, so that the damage does not add up.
    use(built_in_edid(false));
    each.damage();
    reads = 0;
    EXPECT_EQ(processEDID(sink), each.status) << each.what;
    EXPECT_EQ(sink.data.sink_type, each.sink_type) << each.what;
    EXPECT_EQ(reads, each.reads) << each.what;
    sink.resetElements();
  }
}

// Changes random bytes. The parser must never read beyond a block, and must read the next display correctly.
TEST_F(Edid, SurvivesRandomData) {
  // The fixed start value makes every run use the same data, so a failure can be repeated.
  u32 random = 1;
  const auto next = [&] {
    random = random * 1'664'525 + 1'013'904'223;
    // The lower bits of such a generator repeat after a short period, so only the upper half is
    // used.
    return random >> 16;
  };
  for (u32 i = 0; i < 3000; ++i) {
    use(built_in_edid(i % 2));
    for (u32 damage = next() % 8; damage-- > 0;) edid[next() % edid.size()] = static_cast<u8>(next());
    // Every fifth round chooses one of the four known extension types in turn, so that each parser
    // also gets content made for another one: round 5 uses 0x10, round 15 uses 0x70.
    if (i % 5 == 0) block(1)[0] = std::array<u8, 4>{0x02, 0x10, 0x40, 0x70}[i / 5 % 4];
    // With wrong sums read_block would reject the blocks, and the random bytes would hardly reach
    // the parsers.
    for (u32 b = 0; b < 2; ++b) correct_checksum(block(b));
    sink.resetElements();
    sink.enumerateElements();
    sink.visitElements();
    sink.processElements();
  }
  use(built_in_edid(true));
  sink.resetElements();
  EXPECT_EQ(processEDID(sink), IoStatus::ok);
  EXPECT_TRUE(timing(3840, 2160, 60));
}

TEST_F(Edid, ReadsTheHighestClockOfOldMonitors) {
  // The block states the clock of one link in MHz, and two links double it: 165 gives 330 MHz.
  // Twice 65535 MHz does not fit into 32 bits, so the largest value is expected instead.
  for (const auto& [megahertz, clock] : {std::pair{165u, 330'000'000u}, {0xFFFF, ~0u}}) {
    u8 block[128] = {0x40, 1, 3};  // a monitor that needs two links
    block[10] = static_cast<u8>(megahertz);
    block[11] = static_cast<u8>(megahertz >> 8);
    process_display_interface_extension(sink, block);
    EXPECT_EQ(sink.data.limits.pixel_clock, clock);
  }
}

TEST_F(Edid, ReadsStandardAndCvtTimings) {
  sink.resetSinkData();
  // 0xD1 is (209 + 31) * 8 = 1920 pixels and 0x81 is (129 + 31) * 8 = 1280. The upper two bits of
  // the second byte select the aspect ratio. The pair 0x01, 0x01 is an unused entry, so two
  // timings are expected.
  const u8 standard[] = {0xD1, 0xC0, 0x01, 0x01, 0x81, 0x80};
  add_standard_timings(sink, standard);
  EXPECT_TRUE(timing(1920, 1080, 60));
  EXPECT_TRUE(timing(1280, 1024, 60));
  EXPECT_EQ(sink.all.size(), 2u);
  // Two codes of three bytes. The second one is ignored, because it does not support the rate that it prefers.
  const u8 cvt[] = {0x37, 0x44, 0x28 | 0x08, 0xB3, 0x34, 0x60};
  add_cvt_timings(sink, cvt);
  EXPECT_EQ(sink.all.size(), 3u);

  // The flags 0x0A raise both upper limits by 255, to 144 + 255 = 399 and 160 + 255 = 415, and
  // leave the lower ones alone.
  const u8 limits[18] = {0, 0, 0, 0xFD, 0x0A, 48, 144, 30, 160};
  processEDIDDetailed(sink, limits, 1, false);
  EXPECT_EQ(sink.data.refresh_rates.max, 399u);
  EXPECT_EQ(sink.data.refresh_rates.min, 48u);
  EXPECT_EQ(sink.data.line_rates.max, 415u);
}
}  // namespace
