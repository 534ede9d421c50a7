// needs: display/pipeline/pixel_format.cpp
#include "display/pipeline/surface_checks.h"

#include <gtest/gtest.h>

#include <functional>

namespace {
// 200 x 100 pixels of 4 bytes, in rows of 832.
GXV::Layer good_layer(u32 format = 'BGRA') {
  HostSurface surface{.plane_count = 1, .format = format, .width = 200, .height = 100, .has_planes = 1};
  surface.planes[0] = {
      .width = 200, .height = 100, .bytes_per_row = 832, .size = 83200, .bytes_per_element = 4};
  return {
      .surface = make<GXV::Surface>(surface), .source = {0, 0, 200, 100}, .destination = {0, 0, 200, 100}};
}

TEST(SurfaceChecks, RefuseWhatTheHardwareCannotRead) {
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
      {"31 pixels wide", false, [](auto&, auto&, auto& plane) { plane.width = 31; }},
      {"read beyond its end", false, [](auto& layer, auto&, auto&) { layer.source.y = 1; }},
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
}  // namespace
