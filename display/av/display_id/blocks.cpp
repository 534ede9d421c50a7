#include <algorithm>

#include "display/av/display_id/display_id.h"
#include "display/av/display_id/parser.h"

namespace DisplayID {
namespace {

// The vendor identifier of this system's own displays
constexpr std::array<u8, 3> kOwnVendorId = {0x56, 0x4C, 0x4B};

struct BlockContext {
  const Section& section;
  const Block& block;
  Delegate& delegate;
};

IoStatus parse_product(const BlockContext& context) {
  constexpr u8 kIsModelYear = 0xFF;
  const Block& block = context.block;
  const bool is_model_year = block.bytes[12] == kIsModelYear;
  Product product{.vendor = block.vendor(),
                  .code = block.word(6),
                  .serial = block.number(8),
                  .week = is_model_year ? u8{0} : block.bytes[12],
                  .year = is_model_year ? u8{0} : block.bytes[13],
                  .model_year = is_model_year ? block.bytes[13] : u8{0},
                  .name = {}};
  const u32 length = std::min({u32{block.bytes[14]}, block.length() - 12, u32{std::size(product.name)}});
  if (length)
    // The length of the name includes a final zero.
    std::copy_n(block.bytes.begin() + 15, length - 1, product.name.begin());
  context.delegate.parserDidParseProductIdentificationDataBlock(context.section, product);
  return IoStatus::ok;
}

IoStatus parse_display_parameters(const BlockContext& context) {
  context.delegate.parserDidParseDisplayParametersDataBlock(context.block.word(7), context.block.word(9));
  return IoStatus::ok;
}

TimingAxis read_axis(const Block& block, u32 offset) {  // each field contains the value minus 1
  constexpr u32 kPositive = 0x8000;
  const u32 porch_word = block.word(offset + 4);
  return {.active = block.word(offset) + 1,
          .blank = block.word(offset + 2) + 1,
          .sync_offset = (porch_word & ~kPositive) + 1,
          .sync_width = block.word(offset + 6) + 1,
          .is_positive = (porch_word & kPositive) != 0};
}

template <u32 kClockUnit>
IoStatus parse_timings(const BlockContext& context) {
  constexpr u32 kSize = 20;
  constexpr u8 kAspectRatios[16] = {1, 2, 3, 5, 6, 4, 8, 7};
  for (auto left = context.block.bytes.subspan(3); left.size() >= kSize; left = left.subspan(kSize)) {
    const Block descriptor{left.first(kSize)};
    const u8 flags = left[3];
    context.delegate.parserDidParseTiming(
        context.section, {.pixel_clock = ((descriptor.number(0) & 0xFF'FFFF) + 1) * u64{kClockUnit},
                          .is_preferred = (flags & 0x80) != 0,
                          .is_interlaced = (flags & 0x10) != 0,
                          .aspect_ratio = kAspectRatios[flags & 0x0F],
                          .across = read_axis(descriptor, 4),
                          .down = read_axis(descriptor, 12)});
  }
  return IoStatus::ok;
}

template <TimingCodeType kType>
IoStatus parse_timing_codes(const BlockContext& context) {
  constexpr u32 kLength = kType == TimingCodeType::dmt ? 10 : 8;
  if (context.block.length() != kLength) return kInvalidDisplayId;
  const auto bits = context.block.bytes.subspan(3);
  for (u32 i = 0; i < bits.size() * 8; ++i)
    if (bits[i / 8] >> i % 8 & 1) context.delegate.parserDidParseTimingCode(context.section, i + 1, kType);
  return IoStatus::ok;
}

IoStatus parse_tile(const BlockContext& context) {
  const Block& block = context.block;
  const auto& b = block.bytes;
  const auto bezel = [&](u32 at) { return static_cast<u16>(b[11] * b[at]); };
  // Numbers and positions of tiles have six bits. Byte 6 of the block contains the upper two.
  const auto figure = [&](u32 lower, u32 place_of_upper) {
    const u32 upper = b[6] >> place_of_upper & 3u;
    return upper << 4 | (lower & 0x0F);
  };
  context.delegate.parserDidParseTiledDisplayTopologyDataBlock(
      block, {.has_single_enclosure = (b[3] & 0x80) != 0,
              .has_bezels = (b[3] & 0x40) != 0,
              .behaviour_of_several = b[3] >> 3 & 3u,
              .behaviour_of_one = b[3] & 7u,
              .tiles = {figure(b[4] >> 4, 6) + 1, figure(b[4], 4) + 1},
              .location = {figure(b[5] >> 4, 2), figure(b[5], 0)},
              .size = {block.word(7) + 1, block.word(9) + 1},
              .bezels = {bezel(12), bezel(13), bezel(14), bezel(15)},
              .vendor = block.vendor(16),
              .product = block.word(19),
              .serial = block.number(21)});
  return IoStatus::ok;
}

IoStatus parse_container_id(const BlockContext& context) {
  context.delegate.parserDidParseContainerIDDataBlock(context.block.bytes.subspan<3, 16>());
  return IoStatus::ok;
}

IoStatus parse_cta_block(const BlockContext& context) {
  context.delegate.parserDidParseCTADataBlock(context.block);
  return IoStatus::ok;
}

// Converts a 16-bit floating-point number with a 4-bit exponent to nits.
u32 decode_luminance(u32 value) {
  const u32 exponent = value >> 12, mantissa = value & 0xFFF;
  if (exponent == 0) return mantissa * 2;
  const u32 whole = mantissa << 4 | 0x10000;
  return exponent < 4 ? whole >> (4 - exponent) : whole << (exponent - 4);
}

IoStatus parse_vendor_block(const BlockContext& context) {
  constexpr u32 kNothing = 4, kBacklight = 16;
  constexpr u8 kDisplay = 5, kFirstVersion = 1;
  const Block& block = context.block;
  const auto& b = block.bytes;
  const bool is_own = block.vendor() == kOwnVendorId;
  if (is_own && block.length() == kNothing) return kInvalidDisplayId;
  if (!is_own || b[6] != kDisplay || block.length() < 6 || b[8] != kFirstVersion) {
    context.delegate.parserDidParseVendorSpecificDataBlock(block);
    return IoStatus::ok;
  }
  if (block.length() < kBacklight) return kInvalidDisplayId;
  context.delegate.parserDidParseBacklight({.min_luminance = decode_luminance(block.word(9)),
                                            .max_luminance = decode_luminance(block.word(11)),
                                            .min_dimming = b[14] * 256u + 256,
                                            .max_dimming = b[13] * 256u + 256,
                                            .min_contrast = block.word(15) * 16,
                                            .max_contrast = block.word(17) * 16});
  return IoStatus::ok;
}

}  // namespace

void parse_block(const Section& section, const Block& block, Delegate& delegate, IoStatus& status) {
  constexpr struct {
    u8 tag;
    u8 min;  // smallest size in bytes, without the header
    IoStatus (*parse)(const BlockContext& context);
    IoStatus too_short = kInvalidDisplayId;
  } kParsers[] = {{0, 12, parse_product},
                  {32, 12, parse_product},
                  {1, 8, parse_display_parameters},
                  {33, 8, parse_display_parameters},
                  {3, 20, parse_timings<10'000>},
                  {34, 20, parse_timings<1000>},
                  {7, 0, parse_timing_codes<TimingCodeType::dmt>},
                  {8, 0, parse_timing_codes<TimingCodeType::cea>},
                  {18, 22, parse_tile},
                  {40, 22, parse_tile},
                  {41, 16, parse_container_id},
                  {126, 4, parse_vendor_block, kVendorBlockTooShort},
                  {127, 4, parse_vendor_block, kVendorBlockTooShort},
                  {129, 0, parse_cta_block}};
  const auto* const parser =
      std::ranges::find(kParsers, block.tag(), [](const auto& row) { return row.tag; });
  if (parser == std::end(kParsers)) return;
  status = block.length() < parser->min ? parser->too_short : parser->parse({section, block, delegate});
}

}  // namespace DisplayID
