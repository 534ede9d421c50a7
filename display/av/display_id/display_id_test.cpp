#include "display/av/display_id/display_id.h"

#include <gtest/gtest.h>

#include "display/av/native/display.h"

namespace {
using Bytes = std::vector<u8>;

Bytes section(const std::vector<Bytes>& blocks, u8 product_type = 3, u8 extensions = 0) {
  Bytes bytes = {0x12, 0, product_type, extensions};
  for (const Bytes& block : blocks) bytes.insert(bytes.end(), block.begin(), block.end());
  bytes[1] = static_cast<u8>(bytes.size() - 4);
  bytes.push_back(0);
  correct_checksum(bytes);
  return bytes;
}

const Bytes kTiming = {3,    0,    20,  // 1920 x 1200 at 60 Hz
                       0x27, 0x3C, 0x00, 0x84, 0x7F, 0x07, 0x9F, 0x00, 0x2F, 0x80,
                       0x1F, 0x00, 0xAF, 0x04, 0x22, 0x00, 0x02, 0x00, 0x05, 0x00};

struct DisplayId : testing::Test, NativeDisplay {
  DisplayId() : NativeDisplay(kAvDisplayPort) { sink.resetSinkData(); }
  Bytes& memory = memories[0x52];
  IoStatus read() { return readDisplayID(sink, DisplayIdLocation::own_address); }
};

TEST_F(DisplayId, ReadsTimingsAndProduct) {
  memory = section({kTiming,
                    {0, 0, 17, 'V', 'L', 'K', 0x34, 0x12, 1, 0, 0, 0, 0xFF, 26, 5, 'W', 'a', 'l', 'l', 0},
                    {1, 0, 8, 0, 0, 0, 0, 0x80, 0x07, 0xB0, 0x04},
                    {8, 0, 8, 0, 0x80, 0, 0, 0, 0, 0, 0}},
                   3, 1);
  const Bytes extension = section({{126, 0, 6, 1, 2, 3, 9, 8, 7}, {129, 0, 3, 0x42, 0x1F, 0x61}}, 0);
  memory.insert(memory.end(), extension.begin(), extension.end());
  ASSERT_EQ(read(), IoStatus::ok);
  const auto* const first = timing(1920, 1200, 60);
  ASSERT_TRUE(first);
  EXPECT_EQ(first->pixelClock(), 154'000'000u);
  EXPECT_EQ(first->preferredPriority(), 3999u);
  EXPECT_EQ(first->aspectRatio(), 15u);
  EXPECT_TRUE(timing(1920, 1080, 60));  // the DisplayID only contains the code of this timing
  EXPECT_TRUE(timing(3840, 2160, 60));  // specified in the block for televisions
  EXPECT_EQ(sink.data.native_height, 1200u);
  const ZLKDictionary& product = *sink.attributes.product_display_id;
  EXPECT_EQ(text(product, "ManufacturerID"), "VLK");
  EXPECT_EQ(text(product, "ProductName"), "Wall");
  EXPECT_EQ(NativeDisplay::number(product, "ModelYear"), 26u);
  sink.visitElements();
  ASSERT_EQ(sink.vendor_blocks.size(), 1u);
  EXPECT_EQ(sink.vendor_blocks[0]->getVendorID(), 0x03'0201u);
}

TEST_F(DisplayId, IsReadTwiceIfTheChecksumIsWrong) {
  memory = section({kTiming});
  ++memory[9];
  EXPECT_EQ(read(), kInvalidDisplayId);
  EXPECT_EQ(reads, 2 * 3u);
  memories[0x50] = memory;
  reads = 0;
  EXPECT_EQ(readDisplayID(sink, DisplayIdLocation::edid_address), kInvalidDisplayId);
  EXPECT_EQ(reads, 2 * 10u);
  memories[0x50] = Bytes(built_in_edid(true).begin(), built_in_edid(true).end());
  EXPECT_EQ(readDisplayID(sink, DisplayIdLocation::edid_address), kFoundEdid);
  EXPECT_TRUE(sink.all.empty());
}

TEST_F(DisplayId, InvalidBlocksDoNotAffectOthers) {
  memory = section({kTiming, {7, 0, 8, 0xFF, 0, 0, 0, 0, 0, 0, 0}});
  EXPECT_EQ(read(), kInvalidDisplayId);
  EXPECT_EQ(sink.all.size(), 1u);
  memory = section({{7, 0, 8, 0xFF, 0, 0, 0, 0, 0, 0, 0}, kTiming});
  EXPECT_EQ(read(), IoStatus::ok);
}

// Of the blocks with this system's own vendor identifier, those of kind 5 describe the backlight. All other kinds are
// stored like the blocks of other vendors.
TEST_F(DisplayId, KeepsUnknownVendorBlocks) {
  const Bytes backlight = {126,  0,    16,   'V',  'L', 'K', 5,    0,    1,   0,
                           0x10, 0x00, 0x90, 0x03, 0,   0,   0x01, 0x00, 0x02};
  const struct {
    const char* what;
    Bytes block;
    IoStatus status;
    std::size_t kept;
    bool has_backlight;
  } cases[] = {{"another vendor", {126, 0, 4, 1, 2, 3, 5}, IoStatus::ok, 1, false},
               {"backlight", backlight, IoStatus::ok, 0, true},
               {"own vendor, unknown kind", {126, 0, 6, 'V', 'L', 'K', 6, 0, 1}, IoStatus::ok, 1, false},
               {"own vendor, nothing else", {126, 0, 4, 'V', 'L', 'K', 5}, kInvalidDisplayId, 0, false}};
  for (const auto& each : cases) {
    sink.resetElements();
    memory = section({each.block});
    EXPECT_EQ(read(), each.status) << each.what;
    sink.visitElements();
    EXPECT_EQ(sink.vendor_blocks.size(), each.kept) << each.what;
    EXPECT_EQ(number("BacklightLuminanceMax") == 32 << 16, each.has_backlight) << each.what;
  }
}

TEST_F(DisplayId, IgnoresTimingsWhosePixelClockExceeds32Bits) {
  auto fast = kTiming;
  std::fill_n(fast.begin() + 3, 3, u8{0xFF});
  memory = section({fast, kTiming});
  EXPECT_EQ(read(), IoStatus::ok);
  EXPECT_EQ(sink.all.size(), 1u);
}

TEST_F(DisplayId, ReadsThePanelsPositionWithinATiledDisplay) {
  memory = section({{18, 0, 22, 0xC2, 0x10, 0x10, 0x00, 0xFF, 0x09, 0xFF, 0x0B, 2, 1,
                     2,  3, 4,  1,    2,    3,    4,    5,    6,    7,    8,    9}});
  ASSERT_EQ(read(), IoStatus::ok);
  EXPECT_TRUE(sink.topology.is_tiled());
  EXPECT_EQ(sink.topology.size.across, 5120u);
  EXPECT_EQ(sink.topology.location.across, 1u);
  EXPECT_EQ(sink.topology.bezels[3], 8u);
  EXPECT_EQ(sink.data.native_width, 5120u);
}

// Otherwise, the host would take the next display for this one.
TEST_F(DisplayId, ResetRemovesAllPublishedProperties) {
  memory = section({{41, 0, 16, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}});
  ASSERT_EQ(read(), IoStatus::ok);
  EXPECT_TRUE(properties["DisplayContainerID"]);
  sink.resetSinkData();
  for (const auto& [key, value] : properties) EXPECT_FALSE(value) << key;
}

TEST_F(DisplayId, SurvivesRandomData) {
  u32 random = 1;
  const auto next = [&] {
    random = random * 1'664'525 + 1'013'904'223;
    return random >> 16;
  };
  for (u32 i = 0; i < 20'000; ++i) {
    memory.resize(next() % 260);
    for (u8& byte : memory) byte = static_cast<u8>(next());
    if (memory.size() > 8) {
      constexpr u8 kTags[] = {0, 1, 3, 7, 8, 18, 33, 34, 40, 41, 126, 129};
      memory[1] = static_cast<u8>(memory.size() - 5);
      memory[4] = kTags[next() % std::size(kTags)];
      memory[6] %= 32;
      correct_checksum(memory);
    }
    ignore(read());
    sink.resetElements();
  }
}
}  // namespace
