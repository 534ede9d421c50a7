#include "display/surfaces/planes.h"

#include <algorithm>
#include <bit>

#include "display/library/log.h"
#include "display/surfaces/surface_layout.h"
#include "kernel/memory/page.h"

namespace GXV {
namespace {
// Multiplies numbers from the host. The result saturates instead of overflowing.
constexpr u64 saturating_product(std::initializer_list<u64> factors) {
  constexpr u64 kFar = u64{1} << 62;
  u64 result = 1;
  for (const u64 factor : factors)
    if (__builtin_mul_overflow(result, factor, &result) || result > kFar) return kFar;
  return result;
}

constexpr u32 ceil_log2(u32 size) { return size > 1 ? static_cast<u32>(std::bit_width(size - 1)) : 0; }

void locate_compressed_rows(const SurfaceCompression& record, u32 element, PlanePosition& position) {
  position = {
      .bytes_per_row = record.header_row, .start = record.data_offset, .header_start = record.header_offset};
  position.end = position.start +
                 saturating_product({record.tile_width, element, record.tile_height, record.tiles_across,
                                     record.tiles_down}) -
                 1;
  position.header_end =
      position.header_start + u64{record.tiles_down >> record.shift} * record.header_row - 1;
}

void locate_twiddled_plane(const SurfacePlane& plane, const SurfaceCompression* record,
                           PlanePosition& position) {
  const bool is_tiled = plane.tiling == SurfacePlane::kTiled;
  const u32 tile_rows = gpu_tile_row_count_log2(plane.bytes_per_element);
  if (is_tiled) position.bytes_per_row <<= tile_rows;  // size of a row of tiles in bytes
  if (!record || record->kind == SurfaceCompression::kNone) return;
  u64 data = 0, headers = 0;
  if (record->kind == SurfaceCompression::kGpu) {
    const u64 height = is_tiled ? round_up(plane.height, u64{1} << tile_rows) : std::bit_ceil(+plane.height);
    const auto [across, down] = gpu_block_counts(plane);
    data = height * plane.bytes_per_row;
    headers = u64{2} * std::bit_ceil(across) * std::bit_ceil(down);
  }
  position.start = record->data_offset;
  position.end = position.start + data - 1;
  position.header_start = record->header_offset;
  position.header_end = position.header_start + headers - 1;
}
}  // namespace

bool compute_plane_position(const HostSurface& surface, u32 index, PlanePosition& position) {
  const SurfacePlane plane = surface.plane(index);
  const SurfaceCompression* const record = surface.plane_compression(index);
  if (plane.tiling == SurfacePlane::kCompressed) {
    if (!record || record->kind != SurfaceCompression::kLinear) {
      log_error("KWTC Compressed surface not okay!\n");
      return false;
    }
    locate_compressed_rows(*record, plane.bytes_per_element, position);
    return true;
  }
  position = {
      .bytes_per_row = plane.bytes_per_row, .start = plane.offset, .end = u64{plane.offset} + plane.size};
  if (plane.tiling == SurfacePlane::kTwiddled || plane.tiling == SurfacePlane::kTiled)
    locate_twiddled_plane(plane, record, position);
  return true;
}

u32 compression_header_control_word(const SurfaceCompression& record) {
  constexpr u32 kEightBytes = 2;
  return (record.flags & 1) | (record.header_bytes == 8 ? kEightBytes : 0) | (record.shift & 3u) << 3;
}

u32 twiddled_size_exponents(const HostSurface& surface, u32 index) {
  const SurfacePlane plane = surface.plane(index);
  u32 sides = (ceil_log2(plane.width) & 15) | (ceil_log2(plane.height) & 15) << 4;
  if (surface.compression_kind(index) == SurfaceCompression::kGpu) {
    const auto [across, down] = gpu_block_counts(plane);
    sides |= (ceil_log2(across) & 15) << 8 | (ceil_log2(down) & 15) << 12;
  }
  return sides;
}

}  // namespace GXV
