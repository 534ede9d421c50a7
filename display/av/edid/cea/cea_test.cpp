/*
 * Feeds handwritten EDID extensions to the parsers and checks what they leave in the sink: audio
 * and timing elements, link limits, published attributes and log lines. Most tests go through
 * read(), which wraps data blocks into an extension; the last one calls the parser of extended
 * blocks directly. In the bytes given to read(), the upper three bits of a block's header are its
 * type and the lower five its length, so 0x43 starts a block of type 2 with three bytes.
 */
#include <gtest/gtest.h>

#include "display/av/edid/cea/blocks.h"
#include "display/av/native/display.h"
#include "display/platform/boot_args.h"
#include "kernel/native/syslog.h"
#include "kit/objects/serialize.h"

namespace {
struct EdidExtension : testing::Test, NativeDisplay {
  EdidExtension() { sink.resetSinkData(); }

  // The third byte tells the parser where the data blocks end. The sink is not reset here, so the
  // results of several calls in one test can add up.
  void read(std::initializer_list<u8> blocks, u8 revision = 3) {
    std::array<u8, 128> extension{0x02, revision, static_cast<u8>(4 + blocks.size()), 0x01};
    std::ranges::copy(blocks, extension.begin() + 4);
    processEDIDCEA(sink, extension);
  }
  // The cast gives null for elements that are not audio, so timings in the same list are not
  // counted.
  u32 count(u32 format) const {
    return static_cast<u32>(std::ranges::count_if(sink.all, [format](const auto& element) {
      const auto* const sound = _ZLKDynamicCast<PYXAVAudioElement>(element.get());
      return sound && sound->audioData().format == format;
    }));
  }
  // A missing key and a value that is not a number both give 0.
  u64 published(const char* key) {
    const auto* const value = _ZLKDynamicCast<ZLKNumber>(properties[key].get());
    return value ? value->getValue() : 0;
  }
};

TEST_F(EdidExtension, ReadsAudioFormats) {
  // The header is 0x23: type 1 with three bytes. 0x09 means PCM with two channels; three rates x
  // three sizes give nine elements.
  read({0x29 - 0x06, 0x09, 0x07, 0x07});
  EXPECT_EQ(count(kAvLinearPcm), 9u);
  // 0x67 is format 12 with eight channels, and 0x44 selects 48 and 192 kHz. 0x57 is format 10,
  // whose third byte 0x02 asks for the 7.1 variant.
  read({0x26, 0x67, 0x44, 0x01, 0x57, 0x04, 0x02});
  EXPECT_EQ(count(kAvTrueHdMat2), 2u);
  EXPECT_EQ(count(kAvAtmosMat2), 1u);  // this format is not supported at the highest sample rates
  EXPECT_EQ(count(kAvAtmosEac3SevenOne), 1u);
}

TEST_F(EdidExtension, MarksPreferredTimings) {
  // 0x90 is code 16 with the top bit set, which marks it as preferred.
  read({0x43, 0x90, 0x04, 0x61});
  const auto* const first = timing(1920, 1080, 60);
  ASSERT_TRUE(first);
  EXPECT_EQ(first->preferredPriority(), 2000u);
  u32 preferred = 0;
  for (const auto& object : *sink.preferred_timings)
    preferred += static_cast<const PYXAVVideoTimingElement&>(*object).preferredPriority() == 0;
  // The display prefers 1920 x 1080. This timing was added twice, at 59.94 Hz with priority 2000 and at 60 Hz with
  // priority 0.
  EXPECT_EQ(preferred, 1u);
  EXPECT_FALSE(timing(3840, 2160, 60)->isPreferred());
  EXPECT_FALSE(timing(3840, 2160, 60)->supports420());
}

TEST_F(EdidExtension, DetectsTimingsThatSupportYCbCr420) {
  // The map 0x02 has only bit 1 set, so it applies to the second code, 0x61, and not to 0x10. The
  // last block lists 0x60 as a timing for 4:2:0 only.
  read({0x42, 0x10, 0x61, 0xE2, 0x0F, 0x02, 0xE2, 0x0E, 0x60});
  EXPECT_FALSE(timing(1920, 1080, 60)->supports420());
  EXPECT_TRUE(timing(3840, 2160, 60)->supports420());
  EXPECT_TRUE(timing(3840, 2160, 50)->is420Only());
}

TEST_F(EdidExtension, ReadsLimitsOfHdmiLinks) {
  const struct {
    u8 clock;
    u32 limit;
  } cases[] = {{0x18, 165'000'000}, {0x2D, 225'000'000}, {0x78, 340'000'000}, {0, 0}};
  // The clock is in units of 5 MHz. 0x2D gives 45 x 5 = 225 MHz; 0x18 would give 120 but is raised
  // to 165, and 0x78 would give 600 but is cut to 340. Zero means that no limit is given.
  for (const auto& [clock, limit] : cases) {
    read({0x67, 0x03, 0x0C, 0x00, 0x21, 0x34, 0x00, clock});
    EXPECT_EQ(sink.data.limits.tmds_clock, limit);
  }
  EXPECT_EQ(sink.data.physical_address, 0x2134);
  // The block contains latencies and HDMI's own codes of large timings: 1 (3840 x 2160), 4 (4096 x 2160) and 9, which
  // is unknown.
  read({0x6F, 0x03, 0x0C, 0x00, 0x10, 0x00, 0x00, 0x2D, 0xA0, 51, 26, 0x00, 0x60, 0x01, 0x04, 0x09});
  // A latency is coded as milliseconds / 2 + 1: (51 - 1) x 2 = 100 and (26 - 1) x 2 = 50. The
  // block has no separate latencies for interlaced pictures, so those for progressive ones must be
  // published for both.
  EXPECT_EQ(published("VideoLatencyProgressiveMS"), 100u);
  EXPECT_EQ(published("AudioLatencyInterlacedMS"), 50u);
  EXPECT_TRUE(timing(3840, 2160, 30));
  EXPECT_TRUE(timing(4096, 2160, 24));
}

TEST_F(EdidExtension, LogsItsDataBlocksAndTimings) {
  constexpr char kArguments[] = "av_service_level=7 av_service_mask=0x40";
  load_boot_args(kArguments, sizeof kArguments);
  sink.log.read(AVClass::service);
  // Drops earlier lines, so the search below sees only what is logged from here on.
  native_syslog.clear();
  // Blocks: two timings, a map in which the second one supports 4:2:0, Dolby Vision without data, and HDMI with the
  // code of a large timing.
  read({0x42, 0x10, 0x61, 0xE2, 0x0F, 0x02, 0xE4, 0x01, 0x46, 0xD0, 0x00,  //
        0x6B, 0x03, 0x0C, 0x00, 0x10, 0x00, 0x00, 0x2D, 0x20, 0x00, 0x20, 0x04});
  load_boot_args("", 1);
  std::string log;
  for (const std::string& line : native_syslog) log += line + "\n";
  for (const char* const text : {"type 7, data[2]={ 0f 02 }\n", "VIC 16 timing for 1920x1080@59 opt\n",
                                 "VIC 97 timing for 3840x2160@59 opt (420 capable)\n",
                                 "DolbyVision version=0 ", "HDMI_VIC_1=4, CEA VIC=98"})
    EXPECT_NE(log.find(text), std::string::npos) << text << log;
}

TEST_F(EdidExtension, RecognizesHdmiDisplaysByTheirVendorBlock) {
  // Starts from the other type, so that the check shows that the block changed it.
  sink.data.sink_type = kAvDvi;
  read({0x65, 0x03, 0x0C, 0x00, 0x10, 0x00});
  EXPECT_EQ(sink.data.sink_type, kAvHdmi);
  EXPECT_EQ(sink.data.limits.tmds_clock, 0u);
}

TEST_F(EdidExtension, AcceptsTimingsThatPrecedeAnOverlongBlock) {
  // The header 0x7F announces 31 bytes, but only two are left before the end of the data blocks.
  read({0x41, 0x10, 0x7F, 0x03, 0x0C});
  EXPECT_TRUE(timing(1920, 1080, 60));
  const auto before = sink.all.size();
  read({0x41, 0x61}, 4);  // a future revision of the format is ignored
  EXPECT_EQ(sink.all.size(), before);
}

// Otherwise, the image would stop when the host reads the display's attributes.
TEST_F(EdidExtension, IgnoresAnIncompleteWhitePointOfDolbyVision) {
  // Bytes 10 to 12 of the Dolby Vision data are 50 50 00, so the white point gets x = 0x5050 but y
  // = 0. As x is not zero, it is still published, and serializing the attributes must succeed.
  read({0xF6, 0x01, 0x46, 0xD0, 0x00, 0x07, 0xA6, 0xB3, 0x4B, 0x56, 0x42, 0x99,
        0x33, 0x27, 0x0F, 0x50, 0x50, 0x00, 0x00, 0x00, 0xC0, 0x22, 0x00});
  EXPECT_TRUE(sink.attributes.dictionary("DolbyVisionChromaticity"));
  auto output = ZLKSerialize::binarySerializer();
  EXPECT_TRUE(sink.attributes.display->serialize(output));
}

TEST_F(EdidExtension, ReadsAllVersionsOfTheDolbyVisionBlock) {
  constexpr std::array<u8, 3> kVendor = {0x46, 0xD0, 0x00};
  const struct {
    std::vector<u8> data;
    u32 encodings, max_nits, red_x;
  } cases[] = {
      {{0x07, 0xA6, 0xB3, 0x4B, 0x56, 0x42, 0x99, 0x33, 0x27, 0x0F, 0x64, 0x50, 0x54, 0x00, 0x00, 0xC0, 0x22},
       0x20,
       985,
       0xB3A0},
      {{0x26, 0x09, 0x01, 0x01, 0xFF, 0xFF, 0xFF}, 0x320, 300, 0xBF00},
      {{0x48, 0x03, 0x83, 0x60, 0x00, 0x00, 0x00}, 0x1B20, 1037, 0xA000},
      {{0x48, 0x03}, 0, 0, 0},  // the block is too short
      {{0xE0, 0, 0, 0, 0, 0, 0}, 0, 0, 0},
  };
  for (const auto& each : cases) {
    // The parsers add encodings to those already present, so without this a case would see the
    // results of the one before.
    sink.resetSinkData();
    // The data starts with the extended tag, as parse_extended_block() expects; there is no header
    // byte.
    std::vector<u8> block = {0x01, kVendor[0], kVendor[1], kVendor[2]};
    block.insert(block.end(), each.data.begin(), each.data.end());
    cea::Ycbcr420Timings ycbcr420;
    cea::parse_extended_block(sink, block, ycbcr420);
    EXPECT_EQ(sink.data.dolby.encodings, each.encodings) << int{each.data[0]};
    // The shift drops the fraction of the 16.16 number. The tolerance is 2 nits for 985 and 1 nit
    // for 300.
    EXPECT_NEAR(sink.data.dolby.max_luminance >> 16, each.max_nits, each.max_nits / 500 + 1);
    EXPECT_EQ(sink.data.dolby.red.x, each.red_x);
  }
}
}  // namespace
