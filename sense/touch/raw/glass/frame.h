// A frame from the touch controller: a header, followed by images, which have their own headers.
#pragma once
#include <algorithm>
#include <array>
#include <span>

#include "common/types.h"

constexpr u32 kMaxNodes = 48, kChannelCount = 12;
using IntegerNodeImage = std::array<s16, kMaxNodes>;  // row by row
using NodeImage = std::array<float, kMaxNodes>;
using ChannelValues = std::array<float, kChannelCount>;

// Converts a value like the core's instruction does: NaN becomes 0.
inline s16 round_to_s16(float value) {
  return value == value ? static_cast<s16>(std::clamp(value, -32768.0f, 32767.0f)) : s16{0};
}

constexpr u8 kRawFramePacketType = 0x91;  // first byte of the packet

struct RawFrameHeader {
  u8 packet = kRawFramePacketType;
  u8 number;
  u8 flags;
  u8 images;
  u32 time;  // in milliseconds
};

struct RawImageHeader {
  enum Flags : u16 {
    // The firmware must evaluate the frame's second pair of images; see RawImageIndex.
    kUsesSecondImagePair = 1 << 1,
    kRequestsTouchState = 1 << 2,  // this flag and the following ones are only set in the first header
    kHasNodeValues = 1 << 3,
    kTouchActive = 1 << 5,
    kHoldsBaseline = 1 << 6,
  };

  u16 flags = kHasNodeValues;
  u8 kind;
  u8 count;  // number of s16 values after the header
};

// Each frame contains two measurements of the glass: kSignal shows how strongly it is touched, kReference where. Some
// frames contain a second pair.
enum RawImageIndex : u8 {
  kReference,
  kSignal,
  kSecondReference,
  kSecondSignal,
  kChannelImage,
  kRawImageCount
};

struct RawFrame {
  RawFrameHeader header;
  u16 flags = 0;    // flags of the first image
  u32 present = 0;  // a bit for each image
  bool uses_second_pair = false;
  NodeImage images[kRawImageCount] = {};

  bool has_image(RawImageIndex image) const { return present >> image & 1; }
  bool has_image_pair() const {
    return (has_image(kReference) && has_image(kSignal)) ||
           (has_image(kSecondReference) && has_image(kSecondSignal));
  }
};

// Returns false if the packet is not a frame. If the packet is too short, the frame contains only the complete images.
bool read_frame(std::span<const u8> packet, RawFrame& frame);
