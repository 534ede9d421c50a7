/*
 * Builds two complete 256-byte EDIDs at compile time, one for a monitor and one for a television,
 * and hands out a view of either. Each joins a base block, made from a few varying fields and four
 * 18-byte descriptors, with one extension block that wraps a list of data blocks. Both kinds of
 * block get their checksum last, because it covers all their other bytes. The results are
 * constants, so a text that is too long for its descriptor stops the build.
 */
#include <algorithm>
#include <array>

#include "display/av/edid/edid.h"

namespace {
using Block = std::array<u8, EdidBlock::extent>;
using Descriptor = std::array<u8, EdidDescriptor::extent>;

// Makes the sum of all bytes a multiple of 256. The loop includes the last byte, which must still
// be zero here: a sum of 0xF0 then gives the checksum 0x10.
constexpr void set_checksum(Block& block) {
  u8 sum = 0;
  for (const u8 byte : block) sum = static_cast<u8>(sum + byte);
  block.back() = static_cast<u8>(-sum);
}

// The text starts at byte 5 and has room for 13 characters. A text of nine fills bytes 5 to 13,
// the newline goes to 14 and spaces to 15 to 17; a text of 13 gets no newline.
constexpr Descriptor make_text_descriptor(u8 tag, const char* words) {
  Descriptor descriptor{0, 0, 0, tag};
  u32 at = 5;
  while (*words) descriptor[at++] = static_cast<u8>(*words++);
  if (at < descriptor.size()) descriptor[at++] = '\n';
  while (at < descriptor.size()) descriptor[at++] = ' ';
  return descriptor;
}

// Holds what differs between the two displays. Designated initializers must follow this order,
// which is not the order of the bytes in the block.
struct BaseBlockFields {
  u8 product, revision, input, feature;
  u8 width, height;  // size of the picture in centimetres
  std::array<u8, 10> primaries;
};

constexpr Block make_base_block(const BaseBlockFields& fields, const std::array<Descriptor, 4>& descriptors) {
  constexpr u8 kMaker[] = {0x1E, 0x6D}, kYear = 29, kGamma = 120;
  Block block{0,
              0xFF,
              0xFF,
              0xFF,
              0xFF,
              0xFF,
              0xFF,
              0,
              kMaker[0],
              kMaker[1],
              fields.product,
              0x77,
              0,
              0,
              0,
              0,
              1,
              kYear,
              1,
              fields.revision,
              fields.input,
              fields.width,
              fields.height,
              kGamma,
              fields.feature};
  std::ranges::copy(fields.primaries, block.begin() + 25);
  std::fill_n(block.begin() + 38, 16, u8{1});  // 1 marks an unused standard timing
  // The descriptors start at 54, 72, 90 and 108 and end at byte 125, just before the extension
  // count.
  for (u32 i = 0; i < descriptors.size(); ++i)
    std::ranges::copy(descriptors[i], block.begin() + 54 + i * Descriptor().size());
  // One extension follows, the one that join_blocks() appends. The checksum covers this byte, so
  // it must be set first.
  block[126] = 1;
  set_checksum(block);
  return block;
}

// The third byte is the offset at which the data blocks end: 45 bytes of them give 4 + 45 = 49. At
// most 123 bytes fit, since the last byte must stay free for the checksum.
template <std::size_t kCount>
constexpr Block make_extension_block(u8 flags, const u8 (&blocks)[kCount]) {
  Block block{0x02, 0x03, 4 + kCount, flags};
  std::ranges::copy(blocks, block.begin() + 4);
  set_checksum(block);
  return block;
}

constexpr std::array<u8, 2 * EdidBlock::extent> join_blocks(const Block& first, const Block& second) {
  std::array<u8, 2 * EdidBlock::extent> both{};
  std::ranges::copy(first, both.begin());
  std::ranges::copy(second, both.begin() + first.size());
  return both;
}

constexpr std::array<u8, 10> kWideGamutPrimaries = {0x0F, 0xC5, 0xAE, 0x51, 0x43,
                                                    0xB0, 0x26, 0x0C, 0x50, 0x54},
                             kDefaultPrimaries = {0xEE, 0x91, 0xA3, 0x54, 0x4C, 0x99, 0x26, 0x0F, 0x50, 0x54};
constexpr Descriptor kUhdTiming = {0x08, 0xE8, 0x00, 0x30, 0xF2, 0x70, 0x5A, 0x80, 0xB0,
                                   0x58, 0x8A, 0x00, 0x58, 0x54, 0x21, 0x00, 0x00, 0x1E};
constexpr Descriptor kFullHdTiming = {0x02, 0x3A, 0x80, 0x18, 0x71, 0x38, 0x2D, 0x40, 0x58,
                                      0x2C, 0x45, 0x00, 0x58, 0x54, 0x21, 0x00, 0x00, 0x1E};
// Begins with zeros and a tag, like the text descriptors. A timing begins with its pixel clock,
// which is not zero; readers tell the two kinds apart by this.
constexpr Descriptor kRangeLimits = {0,  0, 0,    0xFD, 0,   40,  61,  30,  135,
                                     60, 0, '\n', ' ',  ' ', ' ', ' ', ' ', ' '};

// Data blocks: video, audio, speakers, HDMI, HDMI Forum, colorimetry and HDR metadata
constexpr u8 kMonitorDataBlocks[] = {0x46, 0x90, 0x04, 0x03, 0x5F, 0x60, 0x61, 0x23, 0x09, 0x07, 0x07, 0x83,
                                     0x01, 0x00, 0x00, 0x67, 0x03, 0x0C, 0x00, 0x10, 0x00, 0xB8, 0x3C, 0x67,
                                     0xD8, 0x5D, 0xC4, 0x01, 0x78, 0x80, 0x03, 0xE2, 0x00, 0x6A, 0xE3, 0x05,
                                     0xC0, 0x00, 0xE6, 0x06, 0x05, 0x01, 0x73, 0x6D, 0x07};
constexpr u8 kTelevisionDataBlocks[] = {0x4A, 0x90, 0x1F, 0x04, 0x13, 0x05, 0x14, 0x02, 0x11, 0x20,
                                        0x22, 0x23, 0x09, 0x57, 0x07, 0x83, 0x01, 0x00, 0x00, 0x67,
                                        0x03, 0x0C, 0x00, 0x10, 0x00, 0xB8, 0x2D, 0xE2, 0x00, 0x6A};

constexpr auto kMonitorEdid = join_blocks(
    make_base_block(
        {.product = 0x07,
         .revision = 4,
         .input = 0xB5,
         .feature = 0x1A,
         .width = 60,
         .height = 34,
         .primaries = kWideGamutPrimaries},
        {kUhdTiming, kRangeLimits, make_text_descriptor(0xFC, "LG HDR 4K"), make_text_descriptor(0xFF, "1")}),
    make_extension_block(0x71, kMonitorDataBlocks));
constexpr auto kTelevisionEdid = join_blocks(
    make_base_block(
        {.product = 0x01,
         .revision = 3,
         .input = 0x80,
         .feature = 0x0A,
         .width = 160,
         .height = 90,
         .primaries = kDefaultPrimaries},
        {kFullHdTiming, kRangeLimits, make_text_descriptor(0xFC, "LG TV"), make_text_descriptor(0xFF, "1")}),
    make_extension_block(0x71, kTelevisionDataBlocks));
}  // namespace

// Both arrays have the same type, so the conditional yields the chosen constant itself and not a
// temporary copy. The span therefore stays valid as long as the program runs.
std::span<const u8, 256> built_in_edid(bool is_monitor) {
  return is_monitor ? kMonitorEdid : kTelevisionEdid;
}
