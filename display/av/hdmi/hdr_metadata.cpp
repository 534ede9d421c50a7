/*
 * Checks the metadata and the colour format of the link, then packs both into an info frame with a
 * checksum. `frame` is written only after all checks have passed.
 */
#include "display/av/hdmi/hdr_metadata.h"

#include <cstring>
#include <numeric>

#include "display/av/link/colours.h"

InfoFrame hdr_metadata_frame(u32 transfer_function, std::span<const std::byte, 24> metadata) {
  constexpr u32 kType = 0x87;
  constexpr u8 kLength = 26;
  InfoFrame frame{.type = kType, .version = 1, .length = kLength, .checksum = 0, .payload = {}};
  // An unknown transfer function is sent as 0.
  frame.payload[0] = static_cast<u8>(transfer_function < kTransferFunctionCount ? transfer_function : 0);
  // The metadata follows two bytes, the transfer function and a byte that stays 0, hence the
  // length of 2 + 24 = 26.
  std::memcpy(&frame.payload[2], metadata.data(), metadata.size());
  const u32 sum = std::accumulate(std::begin(frame.payload), std::end(frame.payload),
                                  kType + frame.version + frame.length);
  // Makes all bytes of the frame, including the checksum, add up to 0 modulo 256.
  frame.checksum = static_cast<u8>(-sum);
  return frame;
}

IoStatus make_hdr_metadata_frame(const ZLKDictionary& metadata, const VideoLinkData& link, InfoFrame& frame) {
  constexpr u32 kSize = 24;
  constexpr u32 kDolby =
      bit_mask({kEncodingDolby, kEncodingDolbyHdmi, kEncodingDolby422, kEncodingDolby422DisplayPort,
                kEncodingDolby422Hdmi, kEncodingDolby444, kEncodingDolbyRgb});
  const ColourRecord& colour = link.colour;
  // The range check comes first, because the encoding is used as a bit number.
  if (colour.transfer_function == kSdr ||
      (colour.encoding < kEncodingCount && has_bit(kDolby, colour.encoding)))
    return IoStatus::bad_argument;
  const auto* const type = _ZLKDynamicCast<ZLKString>(metadata.getObject("Type"));
  const auto* const data = _ZLKDynamicCast<ZLKData>(metadata.getObject("Data"));
  if (!type || !data) return IoStatus::bad_argument;
  if (!type->isEqualToCString("CEA-861:Type1")) return IoStatus::unsupported;
  if (data->getLength() != kSize) return IoStatus::bad_argument;
  frame = hdr_metadata_frame(colour.transfer_function, data->bytes().first<kSize>());
  return IoStatus::ok;
}
