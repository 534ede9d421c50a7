// A frame as the touch controller delivers it: a header, then images, each with a header of its own.
#pragma once
#include <algorithm>
#include <array>
#include <span>

#include "common/types.h"

constexpr u32 kMostNodes = 48, kChannels = 12;
using NodeValues = std::array<s16, kMostNodes>;  // row by row
using NodeImage = std::array<float, kMostNodes>;
using ChannelValues = std::array<float, kChannels>;

// As the core converts it: what is no number becomes 0.
inline s16 to_whole(float value) {
  return value == value ? static_cast<s16>(std::clamp(value, -32768.0f, 32767.0f)) : s16{0};
}

constexpr u8 kRawFrame = 0x91;  // a packet's first byte

struct RawFrameHeader {
  u8 packet = kRawFrame;
  u8 number;
  u8 flags;
  u8 images;
  u32 time;  // milliseconds
};

struct RawImageHeader {
  enum Flags : u16 {
    kAlternatePair = 1 << 1,  // use the second pair
    kAsksForTouches = 1 << 2,  // these stand in the first header only
    kHasValues = 1 << 3,
    kTouchActive = 1 << 5,
    kHoldsBaseline = 1 << 6,
  };

  u16 flags = kHasValues;
  u8 kind;
  u8 count;  // of s16 behind it
};

// Each glass is measured twice: `signal` shows how hard it is touched, `reference` where. Some frames have a second pair.
enum RawImage : u8 { kReference, kSignal, kSecondReference, kSecondSignal, kChannelImage, kRawImages };

struct RawFrame {
  RawFrameHeader header;
  u16 flags = 0;    // of the first image
  u32 present = 0;  // a bit for each image
  bool uses_second_pair = false;
  NodeImage images[kRawImages] = {};

  bool has(RawImage image) const { return present >> image & 1; }
  bool has_pair() const {
    return (has(kReference) && has(kSignal)) || (has(kSecondReference) && has(kSecondSignal));
  }
};

// False if the packet is no frame. A frame that ends early has the images before.
bool read_frame(std::span<const u8> packet, RawFrame& frame);
