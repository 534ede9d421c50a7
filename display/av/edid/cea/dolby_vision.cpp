// Parses the Dolby Vision block of an EDID. The block has three versions with different layouts.
#include <algorithm>

#include "display/av/base/dictionary.h"
#include "display/av/edid/cea/blocks.h"
#include "display/colour/transfer_functions.h"

namespace {
using cea::Data;
// The vendor identifiers have their bytes in the reverse order of the constants in blocks.h:
// 0x46D000 here is kDolbyVendorId, 0x00D046.
constexpr u64 kDolbyHdmiInfoFrameId = info_frame_id(0x81, 24, 0x03'0C00),
              kDolbyInfoFrameId = info_frame_id(0x81, 27, 0x46'D000);
// Coordinates are fractions of 65536: 0x500D is 0.3127 and 0x5439 is 0.3290.
constexpr Chromaticity kD65{0x500D, 0x5439};
// Luminances are fixed-point numbers with 16 fractional bits. The PQ maximum of 10,000 nits
// becomes 655,360,000, which still fits into 32 bits.
constexpr u32 kOneNit = 1 << 16;

u32 pq_to_luminance(double signal) {  // converts a signal by the PQ curve of HDR pictures
  constexpr double kMax = 10'000;
  return static_cast<u32>(pq_eotf(signal) * kMax * kOneNit + 0.5);
}

bool supports_info_frame(PYXAVSink& sink, u64 frame) {
  if (sink.isInfoFrameSupported(frame)) return true;
  SINK_DETAIL(
      sink, kAvSinkElements, "processEDIDCEA3VSVDB",
      frame == kDolbyHdmiInfoFrameId ? "H14b Dolby VSIF Not Supported." : "Dolby VSIF Not Supported.");
  return false;
}

u32 dolby_422_encodings(const PYXAVSink& sink) {
  u32 encodings = bit_mask({kEncodingDolby422, kEncodingDolby422DisplayPort});
  if (sink.port.supportsHDMITunneling()) encodings |= bit_mask({kEncodingDolby422Hdmi});
  return encodings;
}

// Blocks of versions 1 and 2 contain the version of the display mapping as a 3-bit number. Converts it to the format of
// version 0 blocks, which have the major number in the upper four bits, so that the versions of all blocks can be
// compared.
u8 mapping_version(u8 byte) { return static_cast<u8>(((byte >> 2 & 7) + 2) << 4); }

// Returns a 16-bit coordinate: constant upper bits, then the bits that the block contains, then eight zero bits.
u32 make_coordinate(u32 upper, u32 bits) { return upper | bits << 8; }

// Reads up to b[16] without checking the size; parse_version() guarantees the 17 bytes.
bool parse_dolby_vision_v0(PYXAVSink& sink, Data b) {
  // Comes before the first write, so an unsupported block leaves the description unchanged. The
  // other versions do the same.
  if (!supports_info_frame(sink, kDolbyHdmiInfoFrameId)) return false;
  DolbyVision& its = sink.data.dolby;
  its.has_own_info_frame = false;
  its.encodings |= bit_mask({kEncodingDolbyHdmi});
  its.dims_globally = b[0] & 4;
  its.supports_2160p60 = b[0] >> 1 & 1;
  its.has_422 = b[0] & 1;
  // The first byte holds the lower four bits of both coordinates. The bytes A6 B3 4B give x =
  // 0xB3A0 and y = 0x4B60.
  const auto point = [&](u32 at) {  // reads two coordinates of 12 bits
    return Chromaticity{(b[at] & 0xF0u) | b[at + 1] << 8, (b[at] & 0x0Fu) << 4 | b[at + 2] << 8};
  };
  its.red = point(1);
  its.green = point(4);
  its.blue = point(7);
  its.white = point(10);
  constexpr double kMax = 4095;
  // Both limits are 12-bit PQ signals that share b[13] for their lower four bits. With b[13] = 0
  // and b[15] = 0xC0, the maximum is 3072 / 4095, or about 985 nits.
  its.min_luminance = pq_to_luminance((b[13] >> 4 | b[14] << 4) / kMax);
  its.max_luminance = pq_to_luminance(((b[13] & 0x0F) | b[15] << 4) / kMax);
  its.version = b[16];
  return true;
}

// The size selects the layout: 7 bytes have packed primaries, 10 or more have a full byte for each
// coordinate, and other sizes have only a bit for the colorimetry.
bool parse_dolby_vision_v1(PYXAVSink& sink, Data b) {
  DolbyVision& its = sink.data.dolby;
  // The size is tested first because a block of three bytes has no b[3].
  const bool is_plain = b.size() == 3 || !(b[3] & 3);
  if (!supports_info_frame(sink, is_plain ? kDolbyHdmiInfoFrameId : kDolbyInfoFrameId)) return false;
  its.has_own_info_frame = !is_plain;
  its.encodings |= bit_mask({kEncodingDolbyHdmi}) | (is_plain ? 0 : dolby_422_encodings(sink));
  // 0x26 has the number 1 in bits 2 to 4, which becomes (1 + 2) << 4 = 0x30 and is logged as 3.0.
  its.version = mapping_version(b[0]);
  its.supports_2160p60 = b[0] >> 1 & 1;
  its.has_422 = b[0] & 1;
  its.dims_globally = b[1] & 1;
  // Steps of 50 nits from 100: 0x09 >> 1 = 4 gives 300 nits. The lowest bit is not part of the
  // value, since it is the flag for dimming.
  its.max_luminance = (100 + 50u * (b[1] >> 1)) * kOneNit;
  const u32 min = b[2] >> 1;
  // The minimum is (min / 127)² nits, so 127 means one nit. Multiplying first keeps the fraction,
  // and the largest product, 127 x 127 x 65536, fits into 32 bits.
  its.min_luminance = min * min * kOneNit / (127 * 127);
  if (b.size() == 7) {
    // The five bits of this coordinate are spread over the low ends of three bytes. If all are
    // set, they give 1 + 2 + 28 = 31, and red y becomes 0x5F00.
    const u32 red_y = (b[4] & 1u) | (b[5] & 1u) << 1 | (b[6] & 7u) << 2;
    its.red = {make_coordinate(0xA000, b[6] >> 3), make_coordinate(0x4000, red_y)};
    its.green = {make_coordinate(0, b[4] >> 1), make_coordinate(0x8000, b[5] >> 1)};
    its.blue = {make_coordinate(0x2000, b[3] >> 5), make_coordinate(0x0800, b[3] >> 2 & 7)};
    its.white = kD65;
  } else if (b.size() > 9) {
    its.red = {make_coordinate(0, b[4]), make_coordinate(0, b[5])};
    its.green = {make_coordinate(0, b[6]), make_coordinate(0, b[7])};
    its.blue = {make_coordinate(0, b[8]), make_coordinate(0, b[9])};
    its.white = kD65;
  } else {
    constexpr u32 kDciP3 = 14;
    // The bit that the minimum luminance shifted out chooses the colorimetry. The white point is
    // not set here, because this layout has no primaries.
    its.colorimetry = b[2] & 1 ? kDciP3 : u32{kBt709};
  }
  return true;
}

bool parse_dolby_vision_v2(PYXAVSink& sink, Data b) {
  if (!supports_info_frame(sink, kDolbyInfoFrameId)) return false;
  DolbyVision& its = sink.data.dolby;
  its.has_own_info_frame = true;
  its.encodings |= dolby_422_encodings(sink);
  its.version = mapping_version(b[0]);
  // No bit is read for this, unlike in versions 0 and 1.
  its.supports_2160p60 = 2;
  its.controls_backlight = b[0] & 2;
  its.has_422 = b[0] & 1;
  its.dims_globally = b[1] & 4;
  constexpr double kMax = 4095;
  its.min_luminance = pq_to_luminance(20 * (b[1] >> 3) / kMax);
  // The five bits cover signals from 2055 to 4070 in steps of 65. For b[2] = 0x83 the value is 16,
  // the signal 3095 / 4095, and the result about 1037 nits.
  its.max_luminance = pq_to_luminance((65 * (b[2] >> 3) + 2055) / kMax);
  // Gives 25, 50, 75 or 100 nits.
  its.min_backlight = 25u * ((b[1] & 3) + 1) * kOneNit;
  if (b[2] & 1) its.encodings |= bit_mask({kEncodingDolby444, kEncodingDolbyRgb});
  if (b[2] & 2) its.encodings |= bit_mask({kEncodingDolbyHdmi});
  // b[3] supplies the upper bit and b[4] the lower one. The values 0 and 3 add no depth.
  const u32 depth = (b[3] & 1u) << 1 | (b[4] & 1u);
  if (depth == 1) its.depths |= bit_mask({kDepth10});
  if (depth == 2) its.depths |= bit_mask({kDepth12});
  // b[5] and b[6] are each split: the upper five bits belong to red and the lower three to blue.
  // The upper seven bits of b[3] and b[4] hold green, and their lowest bits the depth above.
  its.red = {make_coordinate(0xA000, b[5] >> 3), make_coordinate(0x4000, b[6] >> 3)};
  its.green = {make_coordinate(0, b[3] >> 1), make_coordinate(0x8000, b[4] >> 1)};
  its.blue = {make_coordinate(0x2000, b[5] & 7), make_coordinate(0x0800, b[6] & 7)};
  its.white = kD65;
  return true;
}

// Publishes the attributes that belong to the colour modes for Dolby Vision.
void publish(SinkAttributes& attributes, const DolbyVision& its) {
  // A white point of zero means that no primaries were read, so only the luminances are published.
  if (its.white.x) {
    attributes.setChromaticity("DolbyVisionChromaticity", its.red, its.green, its.blue);
    PYXAV::setDictionaryObject(attributes.display.get(), "DolbyVisionWhitePoint",
                               whitePointDictionary(its.white, 0));
  }
  const auto luminances = ZLKDictionary::create();
  PYXAV::setDictionaryNumber(luminances.get(), "Min", its.min_luminance);
  PYXAV::setDictionaryNumber(luminances.get(), "Max", its.max_luminance);
  attributes.display->setObject("DolbyVisionLuminance", luminances);
}

// Returns false if the block is invalid or needs an info frame that the link does not support.
bool parse_version(PYXAVSink& sink, Data data, u32 version) {
  // The index is the version. Each minimum covers the bytes that the reader accesses
  // unconditionally: b[16], b[2] and b[6] are the last ones.
  constexpr struct {
    u32 min;
    const char* too_short;
    bool (*read)(PYXAVSink& sink, Data data);
  } kVersions[] = {{17, "Ignoring short DolbyVision VSVDB (Version 0).", parse_dolby_vision_v0},
                   {3, "Ignoring short DolbyVision VSVDB (Version 1).", parse_dolby_vision_v1},
                   {7, "Ignoring short DolbyVision VSVDB (Version 2).", parse_dolby_vision_v2}};
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3VSVDB", "Processing DolbyVision VSVDB (Version %u)",
              version);
  // Must come before the table is indexed: the version has three bits and can be as large as 7.
  if (version >= std::size(kVersions)) {
    SINK_LOG(sink, kAvWarning, "processEDIDCEA3VSVDB",
             "Ignoring DolbyVision VSVDB (Version %u) with unknown version number.", version);
    return false;
  }
  if (data.size() < kVersions[version].min) {
    SINK_LOG(sink, kAvWarning, "processEDIDCEA3VSVDB", "%s", kVersions[version].too_short);
    return false;
  }
  return kVersions[version].read(sink, data);
}
}  // namespace

void cea::parse_dolby_vision(PYXAVSink& sink, Data data) {
  const DolbyVision& its = sink.data.dolby;
  // The version is in the upper three bits: 0x26 is version 1 and 0x48 is version 2. A block
  // without data counts as version 0; it is only logged, and nothing is parsed or published.
  const u32 version = data.empty() ? 0 : data[0] >> 5;
  if (!data.empty()) {
    // If the block is rejected, neither the attributes nor the summary below are written.
    if (!parse_version(sink, data, version)) return;
    publish(sink.attributes, its);
  }
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3VSVDB",
              "DolbyVision version=%d 4k60=%d yuv422=%d dimming=%d dmvers=%d.%d dolbyvsif=%d colorimetry=%s "
              "colorDepthMask=0x%08X, colorEncodingMask=0x%08x",
              version, its.supports_2160p60, its.has_422, its.dims_globally, its.version >> 4,
              its.version & 0x0F, its.has_own_info_frame, PYXAV::colorimetry_name(its.colorimetry),
              its.depths, its.encodings);
}
