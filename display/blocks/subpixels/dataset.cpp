#include "display/blocks/subpixels/dataset.h"

#include <algorithm>

#include "display/burnin/processor/map_encoder.h"
#include "display/burnin/table_set.h"

namespace {
// The planes have the format of burn-in maps. As in burn-in maps with a reduced resolution, every third run of samples
// is stored uncompressed.
constexpr BicMapFormat kPlaneFormat{.sample_bits = 8, .raw_interval = 3};

constexpr u32 samples(u32 size) { return size / SpucHeader::kSampleDistance + 1; }

u16 read_big_endian_u16(const u8* bytes) { return static_cast<u16>(bytes[0] << 8 | bytes[1]); }

// Converts a factory sample, which consists of a sign and a magnitude, to the hardware's format, in which 0x80 stands
// for 0.
constexpr u32 to_hardware_sample(u8 value) {
  const u32 magnitude = value & 0x7F;
  return value & 0x80 ? 0x80 - magnitude : 0x80 + magnitude;
}
}  // namespace

SPUCDataset::SPUCDataset(const SpucHeader& header, u32 width, u32 height)
    : version(header.version),
      lowest(header.lowest << 16),
      highest(header.highest << 16),
      width(width),
      height(height),
      columns(samples(width)),
      rows(samples(height)),
      source_columns_(version < 4 ? samples(header.columns) : columns),
      source_rows_(version < 4 ? samples(header.rows) : rows) {}

bool SPUCDataset::alloc_planes() {
  const auto allocate = [&](IoMemory& memory, BicTable table) {
    return iomem_alloc(memory, buf_size(columns, rows, table, kPlaneFormat.sample_bits), kCached,
                       kDeviceAccessible) == GXV_OK;
  };
  return std::ranges::all_of(planes, [&](Plane& plane) {
    return allocate(plane.samples, BicTable::data) && allocate(plane.entries, BicTable::entries);
  });
}

u32 SPUCDataset::data_size() const {
  return SpucData::planes_offset(version) + 3 * source_columns_ * source_rows_;
}

// In the factory's data, the first row of a table belongs to the highest brightness; in this class, it belongs to the
// lowest.
bool SPUCDataset::parse(std::span<const u8> data) {
  constexpr u32 kGreys = 2 * kTableLevelCount, kFirstTable = kGreys + kTableLevelCount;
  for (u32 i = 0; i < kTableLevelCount; ++i)
    brightness[kTableLevelCount - 1 - i] = read_big_endian_u16(&data[2 * i]);
  std::ranges::copy(data.subspan(kGreys, kTableLevelCount), greys.begin());
  if (greys.front() != 0 || greys.back() != 255) return false;
  const u8* next = &data[kFirstTable];
  for (Tables* const tables : {&values, &upper_values}) {
    if (tables == &upper_values && SpucData::tables(version) == 1) break;
    for (auto& table : *tables)
      for (u32 row = kTableLevelCount; row-- > 0;)
        for (u16& value : table[row]) {
          value = read_big_endian_u16(next);
          next += sizeof value;
        }
  }
  return true;
}

void SPUCDataset::encode_planes(std::span<const u8> data) {
  data = data.subspan(SpucData::planes_offset(version));
  for (Plane& plane : planes) {
    const auto sample = [&](u32 x, u32 y) { return to_hardware_sample(data[y * source_columns_ + x]); };
    bic_map_encode_channel(kPlaneFormat, columns, rows, plane.entries.as<u32>(), plane.samples.bytes(),
                           sample, plane.size);
    plane.samples.clean_cache();
    plane.entries.clean_cache();
    data = data.subspan(source_columns_ * source_rows_);
  }
}
