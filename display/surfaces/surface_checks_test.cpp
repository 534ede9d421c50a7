#include "display/surfaces/surface_checks.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "display/blocks/layer/format.h"
#include "display/surfaces/planes.h"
#include "soc/display/surface_reader.h"

namespace {
// Returns a layer that the checks accept: 200 x 100 pixels of 4 bytes, in rows of 832 bytes.
GXV::Layer good_layer(u32 format = 'BGRA') {
  HostSurface surface{.plane_count = 1, .format = format, .width = 200, .height = 100, .has_planes = 1};
  surface.planes[0] = {
      .width = 200, .height = 100, .bytes_per_row = 832, .size = 83200, .bytes_per_element = 4};
  return {
      .surface = make<GXV::Surface>(surface), .source = {0, 0, 200, 100}, .destination = {0, 0, 200, 100}};
}

TEST(SurfaceChecks, RejectSurfacesThatTheHardwareCannotRead) {
  using Change = void (*)(GXV::Layer & layer, GXV::Surface & surface, SurfacePlane & plane);
  const struct {
    const char* name;
    bool is_good;
    Change change;
  } cases[] = {
      {"as it is", true, [](auto&, auto&, auto&) {}},
      {"an unknown format", false, [](auto&, auto& surface, auto&) { surface.format = '&L16'; }},
      {"tiled by the host", false, [](auto&, auto& surface, auto&) { surface.is_tiled = 1; }},
      {"a row of 816", false, [](auto&, auto&, auto& plane) { plane.bytes_per_row = 816; }},
      {"an offset of 32", false, [](auto&, auto&, auto& plane) { plane.offset = 32; }},
      {"an offset of 64", true, [](auto&, auto&, auto& plane) { plane.offset = 64; }},
      {"a byte too small", false, [](auto&, auto&, auto& plane) { plane.size -= 1; }},
      {"a row that overflows", false, [](auto&, auto&, auto& plane) { plane.bytes_per_row = 0xFFFF'FFC0; }},
      {"rows without room for their pixels", false,
       [](auto&, auto&, auto& plane) { plane.bytes_per_row = 768; }},
      {"a plane narrower than its surface", false, [](auto&, auto&, auto& plane) { plane.width = 199; }},
      {"a plane that ends where its surface does", true,
       [](auto&, auto& surface, auto&) { surface.size = 83200; }},
      {"a plane that begins later than that", false,
       [](auto&, auto& surface, auto& plane) {
         surface.size = 83200;
         plane.offset = 64;
       }},
      {"an end beyond all addresses", false, [](auto&, auto&, auto& plane) { plane.offset = 0xFFFF'FFC0; }},
      {"a size beyond all addresses", false,
       [](auto& layer, auto& surface, auto&) {
         surface.has_planes = 0;
         surface.bytes_per_row = 832;
         surface.bytes_per_element = 4;
         surface.size = 0xC000'0001;
         layer.address = 0x4000'0000;
       }},
      {"video without its colours", false,
       [](auto&, auto& surface, auto&) {
         surface.format = '420v';
         surface.plane_count = 2;
       }},
      {"31 pixels wide", false, [](auto&, auto&, auto& plane) { plane.width = 31; }},
      {"read beyond its end", false, [](auto& layer, auto&, auto&) { layer.source.y = 1; }},
      {"read beyond the end of its rows", false, [](auto& layer, auto&, auto&) { layer.source.x = 1; }},
      {"rows, turned", false, [](auto& layer, auto&, auto&) { layer.rotation = 1; }},
      {"rows, upside down", true, [](auto& layer, auto&, auto&) { layer.rotation = 5; }},
      {"packed 12 bits in rows of 832", false, [](auto&, auto& surface, auto&) { surface.format = 'ypv4'; }},
      {"twiddled, turned", true,
       [](auto& layer, auto&, auto& plane) {
         layer.rotation = 3;
         plane.tiling = SurfacePlane::kTwiddled;
         plane.bytes_per_row = 1024;
         plane.size = 1024 * 128;
       }},
      {"twiddled without room", false,
       [](auto&, auto&, auto& plane) {
         plane.tiling = SurfacePlane::kTwiddled;
         plane.bytes_per_row = 1024;
         plane.size = 1024 * 128 - 1;
       }},
      {"twiddled video", false,
       [](auto&, auto& surface, auto& plane) {
         surface.format = '444v';
         plane.tiling = SurfacePlane::kTwiddled;
       }},
      {"compressed by the GPU, in rows", false,
       [](auto&, auto& surface, auto&) {
         surface.has_compression = 1;
         surface.compression[0].kind = SurfaceCompression::kGpu;
       }},
      {"compressed with headers of 6 bytes", false,
       [](auto&, auto& surface, auto& plane) {
         surface.has_compression = 1;
         surface.compression[0] = {.header_bytes = 6, .kind = SurfaceCompression::kLinear};
         plane.tiling = SurfacePlane::kCompressed;
       }},
  };
  for (const auto& [name, is_good, change] : cases) {
    GXV::Layer layer = good_layer();
    change(layer, *layer.surface, layer.surface->planes[0]);
    EXPECT_EQ(GXV::verify_surface(layer, 0), is_good) << name;
  }
}

// Creates random surfaces. If the checks accept a surface, the hardware must not read outside of it.
TEST(SurfaceChecks, AcceptedSurfacesAreNeverReadBeyondTheirEnd) {
  constexpr u32 kFormats[] = {'BGRA', 'L565', 'k62c', 'b3a8', '420v', 'yuvs', 'p444', 'tv22'};
  std::minstd_rand random(1);
  u32 accepted = 0;
  for (u32 i = 0; i < 20'000; ++i) {
    const u32 planes = 1 + random() % 2;
    HostSurface surface{.plane_count = planes,
                        .format = kFormats[random() % std::size(kFormats)],
                        .width = static_cast<u32>(32 + random() % 100),
                        .height = static_cast<u32>(32 + random() % 100),
                        .has_planes = 1};
    const u8 tiling = planes == 1 && random() % 2 ? 2 + random() % 2 : 0;
    for (SurfacePlane& plane : std::span(surface.planes).first(planes)) {
      const u32 half = surface.size && random() % 2, row = 128u << random() % 4;
      plane = {.width = surface.width >> half,
               .height = surface.height >> half,
               .offset = surface.size,
               .bytes_per_row = row,
               .size = row * (tiling ? 128 : surface.height >> half),
               .bytes_per_element = static_cast<u16>(1 << random() % 4),
               .tiling = tiling};
      surface.size += plane.size;
    }
    if (random() % 2) {  // sometimes, one bit of a plane's description is wrong
      auto* const bytes = reinterpret_cast<u8*>(&surface.planes[random() % planes]);
      bytes[random() % offsetof(SurfacePlane, reserved2)] ^= 1 << random() % 8;
    }
    const GXV::Layer layer{.surface = make<GXV::Surface>(surface),
                           .source = {0, 0, surface.width, surface.height},
                           .destination = {0, 0, surface.width, surface.height}};
    if (!GXV::verify_surface(layer, 0)) continue;
    ++accepted;
    const GXV::PixelFormatDescriptor& format = *GXV::getPixelFormatDescriptor(surface.format);
    const soc::SurfaceFormat word{GXV::make_layer_format(layer, format).word};
    const u32 sides = GXV::twiddled_size_exponents(surface, 0);
    const std::vector<std::byte> memory(surface.size);
    for (u32 j = 0; j < (format.is_rgb() ? planes : 2); ++j) {
      GXV::PlanePosition place;
      ASSERT_TRUE(GXV::compute_plane_position(surface, std::min(j, planes - 1), place));
      const soc::SurfacePlaneReader reader(word, j, {place.bytes_per_row, sides & 15, sides >> 4 & 15},
                                           std::span(memory).subspan(place.start), {});
      const u32 across = j ? std::max(format.horizontal_subsampling, 1u) : 1,
                down = j ? std::max(format.vertical_subsampling, 1u) : 1;
      ASSERT_NO_THROW(reader.read(surface.width / across - 1, surface.height / down - 1)) << i;
    }
  }
  EXPECT_GT(accepted, 1'000u);
}
}  // namespace
