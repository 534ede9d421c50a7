#include "display/surfaces/surface_layout.h"

#include <bit>
#include <string_view>

#include "display/library/four_cc_text.h"
#include "display/library/log.h"
#include "display/surfaces/pixel_format.h"

namespace GXV {
namespace {
constexpr u32 kRegionAlignment = 128;

constexpr u64 blocks(u32 pixels, u32 of) { return of ? (u64{pixels} + of - 1) / of : 0; }

bool are_regions_aligned(const SurfaceCompression& record, const char* check) {
  for (const auto& [offset, name] :
       {std::pair{+record.data_offset, "Data"}, {+record.header_offset, "Header"}})
    if (offset % kRegionAlignment) {
      log_error("GXV %s: %s Region Offset not 128 bit aligned\n", check, name);
      return false;
    }
  return true;
}

struct CompressedTileFormat {
  // Size of a compressed tile in bytes for each compression loss, from 0 (lossless) to 3.
  u16 sizes[4];
  u8 refused_loss = 0;  // a bit mask of the compression losses that are refused
};
constexpr CompressedTileFormat kCompressedTileFormats[kNoCompressedTileFormat + 1] = {
    {{256, 128, 128, 128}, 0b0110},
    {{1024, 768, 640, 512}},
    {{2048, 1024, 768, 640}},
    {{1280, 1024, 768, 640}},
    {{2048, 1152, 1024, 768}},
    {{1536, 1152, 1024, 768}},
    {{512, 384, 256, 256}, 0b0100},
    {{2048, 1536, 1280, 1024}},
    {{512, 384, 256, 256}, 0b0100},
    {{1024, 512, 384, 384}, 0b1000},
    {{640, 512, 384, 384}, 0b1000},
    {{1024, 640, 512, 384}},
    {{768, 640, 512, 384}},
    {{512}},
    {{512}},
    {{512}},
    {{512}},
    {{1024, 768, 640, 512}},
    {{1024}},
    {{1024, 896, 640, 512}},
    {{1024}},
    {{1024, 768, 640, 512}},
    {{1024, 512, 512, 512}, 0b0110},
    {{2048, 1024, 1024, 1024}, 0b0110},
    {{2048, 1536, 1280, 1024}},
    {{2048, 1024, 768, 768}, 0b1000},
    {{4096, 2048, 2048, 2048}, 0b0110},
    {{0}},
};

struct PixelFormatGroup {
  std::string_view codes;  // the codes of all formats in the class, four characters each
  u8 planes[3];
};
constexpr PixelFormatGroup kPixelFormatGroups[] = {
    {"420f420v422f422v444f444v", {1, 8, 27}},
    {"f0a8f2a8f4a8v0a8v2a8v4a8", {1, 8, 1}},
    {"x420x422x444xf20xf22xf44", {2, 9, 27}},
    {"pf44p444", {3, 10, 27}},
    {"tf20tf22tf44tv20tv22tv44", {4, 11, 27}},
    {"ypf0ypf2ypf4ypv0ypv2ypv4", {5, 12, 27}},
    {"s4f0s4f2s4f4s4v0s4v2s4v4", {7, 17, 27}},
    {"b3a8&b38", {19, 0, 27}},
    {"w30r&w3r", {19, 27, 27}},
    {"BGRA&BGA", {21, 27, 27}},
    {"RGhA&RhA", {24, 27, 27}},
    {"k62c&k6c", {25, 27, 27}},
};
}  // namespace

u32 compressed_tile_class(u32 code, u32 plane) {
  if (plane > 2) return kNoCompressedTileFormat;
  const FourCcText text(code);
  const std::string_view wanted(text.text, sizeof code);
  for (const auto& [codes, planes] : kPixelFormatGroups)
    for (std::size_t i = 0; i < codes.size(); i += wanted.size())
      if (codes.substr(i, wanted.size()) == wanted) return planes[plane];
  return kNoCompressedTileFormat;
}

GpuBlockCounts gpu_block_counts(const SurfacePlane& plane) {
  const u32 element = plane.bytes_per_element;
  const u32 width = element >= 8 ? 8 : 16;
  const u32 height = element == 16 ? 8 : 16;
  return {static_cast<u32>(blocks(plane.width, width)), static_cast<u32>(blocks(plane.height, height))};
}

bool verify_kpw_surface(const HostSurface& surface, u32 index) {
  const SurfacePlane plane = surface.plane(index);
  const u32 row = plane.bytes_per_row, element = plane.bytes_per_element;
  u64 height = plane.height;
  if (!element) return false;
  if (plane.tiling == SurfacePlane::kTiled) {
    if (row % (1u << gpu_tile_element_count_log2(element) / 2)) {
      log_error("GXV %s: Pitch is not tile width aligned \n", __func__);
      return false;
    }
    const u64 tile_height = 1u << gpu_tile_row_count_log2(element),
              tile_width = 1u << (gpu_tile_element_count_log2(element) - gpu_tile_row_count_log2(element));
    if (blocks(plane.width, static_cast<u32>(tile_width)) * tile_width * element > row) {
      log_error("GXV %s: Pitch insufficient for a row of tiles\n", __func__);
      return false;
    }
    height = (height + tile_height - 1) / tile_height * tile_height;
  } else {
    if (!std::has_single_bit(row)) {
      log_error("GXV %s: Pitch is not power of 2 aligned \n", __func__);
      return false;
    }
    height = std::bit_ceil(height);
  }
  const u64 data = height * row;
  if (plane.size < data) {
    log_error("GXV %s: Planesize insufficient for data\n", __func__);
    return false;
  }
  if (surface.compression_kind(index) != SurfaceCompression::kGpu) return true;
  if (!are_regions_aligned(*surface.plane_compression(index), __func__)) return false;
  const auto [across, down] = gpu_block_counts(plane);
  const u64 headers = u64{2} * std::bit_ceil(across) * std::bit_ceil(down);
  if (headers + data <= plane.size) return true;
  log_error("GXV %s: Planesize insufficient for meta and data\n", __func__);
  return false;
}

bool verify_uc_surface(const HostSurface& surface, u32 index) {
  const SurfacePlane plane = surface.plane(index);
  const SurfaceCompression* const record = surface.plane_compression(index);
  const PixelFormatDescriptor* const format = getPixelFormatDescriptor(surface.format);
  if (!format) return false;
  const u32 tile_width = record ? record->tile_width & 0xFF : 0,
            tile_height = record ? record->tile_height & 0xFF : 0;
  if (plane.tiling == SurfacePlane::kCompressedTiles) {
    if (record && tile_width && record->row_pitch % tile_width) {
      log_error("GXV %s: Pitch is not tile width aligned \n", __func__);
      return false;
    }
    const bool is_large = record && record->tile_width == 32 && record->tile_height == 32;
    const bool is_wrong = is_large ? format->is_rgb() || index == 1 : !format->is_rgb() && index == 0;
    if (is_wrong)
      log_error("GXV %s : Tile size incorrectly set for format %.4s\n", __func__,
                FourCcText(surface.format).text);
  }
  const u8 kind = surface.compression_kind(index);
  const bool is_lossy = kind == SurfaceCompression::kLossyTiles;
  const u32 loss = is_lossy ? record->loss & 3 : 0;
  const CompressedTileFormat& tiles = kCompressedTileFormats[compressed_tile_class(format->code, index)];
  const u64 across = blocks(plane.width, tile_width), down = blocks(plane.height, tile_height);
  u64 data = across * down * tiles.sizes[loss];
  if (is_lossy || kind == SurfaceCompression::kTiles)
    data += u64{record->header_bytes} * std::bit_ceil(across) * std::bit_ceil(down);
  if (plane.size < data) {
    log_error("GXV %s: Planesize insufficient for data plane size %d, data size %d\n", __func__, +plane.size,
              static_cast<u32>(data));
    return false;
  }
  if (record && !are_regions_aligned(*record, __func__)) return false;
  return !is_lossy || !(tiles.refused_loss >> loss & 1);
}

}  // namespace GXV
