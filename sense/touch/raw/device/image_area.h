// The images of a frame for developers. Each kind of image has a fixed position.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

constexpr u16 kImageAreaSize = 552;
using ImageArea = std::array<u8, kImageAreaSize>;

const ImageArea& tulvo_frame_area_fill(std::span<const u8> packet);

// Describes to the host where each kind of image is in the area, in units of 12 bytes.
extern const u8 kImageAreaLayout[64];
