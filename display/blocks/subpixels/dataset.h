// The subpixel correction for a range of brightness. Tables contain its strength for each brightness and grey level. A
// plane for each colour contains a sample for each 2 x 2 subpixels.
#pragma once
#include "display/blocks/subpixels/data_format.h"
#include "display/memory/io_memory.h"

struct SPUCDataset {
  static constexpr u32 kTableLevelCount = SpucData::kTableLevelCount;
  using Row = std::array<u16, kTableLevelCount>;                    // a value for each grey level
  using Tables = std::array<std::array<Row, kTableLevelCount>, 3>;  // a row for each colour and brightness

  struct Plane {
    IoMemory samples, entries;
    u32 size = 0;  // encoded size of the samples
  };

  SPUCDataset(const SpucHeader& header, u32 width, u32 height);
  bool alloc_planes();  // returns false if memory is exhausted

  u32 data_size() const;                         // size of the data that `parse` expects
  bool parse(std::span<const u8> data);          // returns false if the data is not valid
  void encode_planes(std::span<const u8> data);  // converts the samples in `data` to `planes`

  bool covers_brightness(u32 nits) const { return nits > lowest && nits <= highest; }

  const u32 version;
  u32 lowest, highest;      // range of brightness in nits (16.16)
  const u32 width, height;  // size of the panel
  const u32 columns, rows;  // size of the planes
  Row brightness{};         // nits, beginning with the lowest
  std::array<u8, kTableLevelCount> greys{};
  Tables values{}, upper_values{};
  std::array<Plane, 3> planes;
  bool is_ready = false;

 private:
  const u32 source_columns_, source_rows_;
};
