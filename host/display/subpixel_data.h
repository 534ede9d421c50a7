// Creates correction data for the panel's subpixels in the format of the factory
// (display/blocks/subpixels/data_format.h), and splits them into the pieces that the host sends.
#pragma once
#include <functional>
#include <span>
#include <vector>

#include "display/blocks/subpixels/data_format.h"
#include "display/blocks/subpixels/protocol.h"

namespace host {

struct SubpixelData {
  static constexpr u32 kLevelCount = SpucData::kTableLevelCount;

  u32 version = 4;
  u16 width = 396, height = 484;  // size of the panel; versions other than 4 only support 368 x 448
  u16 lowest = 0, highest = 650;  // range of brightness, in nits
  std::array<u8, SpucHeader::kIdSize> panel_id{};
  std::array<u16, kLevelCount> brightness{1000, 800, 600, 500, 400, 300, 200, 100, 50, 20, 2};
  std::array<u8, kLevelCount> greys{0, 20, 40, 60, 80, 100, 130, 160, 190, 220, 255};
  // Returns the drive value for each grey value. `brightness` and `grey` are indices in the arrays above. Data of
  // version 3 and 4 have a second table, which converts drive values back to grey values.
  std::function<u16(u32 table, u32 colour, u32 brightness, u32 grey)> value = [](auto...) { return 0; };
  // Returns the correction at a sample point, -127 to 127. The points are SpucHeader::kSampleDistance subpixels apart.
  std::function<s32(u32 colour, u32 x, u32 y)> sample = [](auto...) { return 0; };

  std::vector<u8> pack() const;

 private:
  std::vector<u8> contents() const;
};

std::vector<spuc_protocol::Chunk> split_into_chunks(std::span<const u8> data);

}  // namespace host
