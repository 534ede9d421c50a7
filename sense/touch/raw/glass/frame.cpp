#include "sense/touch/raw/glass/frame.h"

#include <algorithm>

#include "common/reader.h"

namespace {
constexpr u8 kNoImage = kRawImageCount;
constexpr u8 kImageIndexByHeaderKind[] = {kNoImage,   kNoImage, kChannelImage,    kReference,
                                          kReference, kSignal,  kSecondReference, kSecondSignal};

void store_image(std::span<const std::byte> values, RawImageIndex image, RawFrame& frame) {
  const std::size_t room = image == kChannelImage ? kChannelCount : kMaxNodes;
  frame.images[image] = {};
  frame.present |= 1u << image;
  for (std::size_t i = 0; i < std::min(values.size() / sizeof(s16), room); ++i) {
    s16 value;
    std::memcpy(&value, &values[i * sizeof value], sizeof value);
    frame.images[image][i] = value;
  }
}
}  // namespace

bool read_frame(std::span<const u8> packet, RawFrame& frame) {
  Reader reader(std::as_bytes(packet));
  frame.header = reader.read<RawFrameHeader>();
  frame.present = frame.flags = 0;
  frame.uses_second_pair = false;
  if (reader.failed() || frame.header.packet != kRawFramePacketType) return false;
  for (u32 i = 0; i < frame.header.images; ++i) {
    const auto image = reader.read<RawImageHeader>();
    const auto values = reader.read_bytes(image.count * sizeof(s16));
    if (reader.failed()) break;
    if (i == 0) frame.flags = image.flags;
    constexpr u8 kAlternateKind = 4;
    if (image.kind == kAlternateKind && image.flags & RawImageHeader::kUsesSecondImagePair)
      frame.uses_second_pair = true;
    const u8 target =
        image.kind < std::size(kImageIndexByHeaderKind) ? kImageIndexByHeaderKind[image.kind] : kNoImage;
    if (target != kNoImage && image.flags & RawImageHeader::kHasNodeValues)
      store_image(values, static_cast<RawImageIndex>(target), frame);
  }
  return true;
}
