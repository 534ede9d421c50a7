#include "display/blocks/layer/layer_pipe.h"

#include <gtest/gtest.h>

#include <functional>

#include "display/native/pipe.h"
#include "display/surfaces/active_region.h"

namespace {
struct LayerPipe : testing::Test {
  LayerPipe() {
    for (auto* block : {&first, &second}) {
      block->did_boot();
      block->did_power_on();
    }
  }
  GXVStatus program(GXV::UPBlock_GenPipe_v2& block, const GXV::Layer& layer, u32 index = 0,
                    bool is_new = true) {
    GXV::PlaneInput input{&layer, index, is_new};
    return block.program_layer(*request, input);
  }
  u32 at(u64 offset) const { return static_cast<u32>(pipe.registers.get(offset)); }

  NativePipe pipe;
  GXV::UPBlock_GenPipe_v2 first{pipe, 0}, second{pipe, 1};
  const Ref<GXV::SwapRequest> request = make<GXV::SwapRequest>();
};

GXV::Layer layer(u32 format, u32 bytes_per_pixel) {
  const u32 row = 512 * bytes_per_pixel;
  return {.surface = make<GXV::Surface>(HostSurface{.format = format,
                                                    .bytes_per_row = row,
                                                    .offset = 64,
                                                    .width = 512,
                                                    .height = 100,
                                                    .size = row * 100}),
          .address = 0x4000'0000,
          .source = {1, 2, 300, 40},
          .destination = {5, 6, 100, 80}};
}

TEST_F(LayerPipe, ProgramsAddressesAndSizes) {
  EXPECT_EQ(program(second, layer('BGRA', 4)), GXV_OK);
  const struct {
    u64 offset;
    u32 value;
  } expected[] = {
      {0x58004, 0x8003'0000}, {0x59004, 0x8003'0000},  // enabled
      {0x58030, 0x4000'0040}, {0x5900C, 0x4000'0040},  // start address
      {0x58040, 0x4003'2040}, {0x59014, 0x4003'2040},  // end address
      {0x58060, 2048},        {0x58068, 0x0001'0002}, {0x58070, 0x012C'0028},
      {0x5807C, 0x0005'0006}, {0x58080, 0x0064'0050}, {0x580C0, 3 << 20},
      {0x580D8, 1 << 19},     {0x50004, 0},  // the first pipe is not changed
  };
  for (const auto& [offset, value] : expected) EXPECT_EQ(at(offset), value) << std::hex << offset;

  GXV::PlaneInput nothing;
  EXPECT_EQ(second.program_layer(*request, nothing), GXV_OK);
  EXPECT_EQ(at(0x58004), 0u);
  EXPECT_EQ(at(0x59004), 0u);
}

// The chroma of some videos has a lower resolution only horizontally. After a rotation, this is the vertical direction
// on the panel.
TEST_F(LayerPipe, SwapsHorizontalAndVerticalSubsamplingOfRotatedLayers) {
  GXV::Layer turned = layer('422v', 1);
  turned.source = {0, 0, 100, 200};
  turned.destination = {0, 0, 200, 100};
  turned.rotation = 1;
  EXPECT_EQ(program(first, turned), GXV_OK);
  const std::array steps{at(0x500C0), at(0x500C4), at(0x500D8), at(0x500DC)};
  EXPECT_EQ(steps, (std::array<u32, 4>{0x10'0000, 0x10'0000, 0x10'0000, 0x8'0000}));
}

// The hardware always has registers for two planes. If a video has only one, the second size repeats the first, except
// with 4:2:2, where it is the size of chroma.
TEST_F(LayerPipe, ProgramsTheChromaSizeOfSinglePlaneVideo) {
  for (const auto& [format, size] : {std::pair<u32, u32>{'420v', 300 << 16 | 40}, {'422v', 150 << 16 | 40}}) {
    EXPECT_EQ(program(first, layer(format, 1)), GXV_OK);
    EXPECT_EQ(at(0x50074), size);
  }
}

TEST_F(LayerPipe, ConfiguresTheHardwareForEachPixelFormat) {
  const struct {
    u32 format, bytes_per_pixel, word, boot_format;
  } cases[] = {{'BGRA', 4, 0x057C'8000, 'BGRA'}, {'RGBA', 4, 0x0578'C000, 'ARGB'},
               {'L565', 2, 0x087C'8000, 0},      {'w30r', 4, 0x017C'8000, 'w30r'},
               {'RGhA', 8, 0x0A78'C000, 0},      {'k62c', 8, 0x027C'8000, 'k62c'}};
  for (const auto& [format, bytes_per_pixel, word, boot_format] : cases) {
    EXPECT_EQ(program(first, layer(format, bytes_per_pixel)), GXV_OK);
    EXPECT_EQ(at(0x5001C), word) << std::hex << format;
    EXPECT_EQ(at(0x51008), word);
    GXV::UPBlock_GenPipe_v2::BootSurface surface{};
    EXPECT_EQ(first.read_boot_surface(&surface), boot_format != 0);
    EXPECT_EQ(surface.format, boot_format);
  }
}

// A surface that is already displayed needs no new address, unless the hardware has lost its settings or has shown
// another layer meanwhile.
TEST_F(LayerPipe, RewritesTheSurfaceAddressOnlyAfterChangesOrPowerLoss) {
  constexpr u64 kStart = 0x50030;
  GXV::Layer shown = layer('BGRA', 4);
  EXPECT_EQ(program(first, shown), GXV_OK);
  const auto is_written = [&](u32 index, bool is_new) {
    pipe.registers.set(kStart, 0);
    EXPECT_EQ(program(first, shown, index, is_new), GXV_OK);
    return at(kStart) != 0;
  };
  EXPECT_FALSE(is_written(0, false));
  EXPECT_TRUE(is_written(0, true));
  EXPECT_TRUE(is_written(1, false));
  first.did_power_on();
  EXPECT_TRUE(is_written(1, false));
}

TEST_F(LayerPipe, WritesOnlyAddressesIfTheLayersSettingsAreUnchanged) {
  constexpr std::size_t kAddresses = 8;
  GXV::Layer shown = layer('BGRA', 4);
  pipe.registers.logs = true;
  const auto count_writes = [&] {
    pipe.registers.writes.clear();
    HostSurface description = *shown.surface;
    ++description.id;
    description.has_record_a += 0x200;  // the pipe only checks whether this is 0
    shown.surface = make<GXV::Surface>(description);
    shown.address += 0x10'0000;
    EXPECT_EQ(program(first, shown), GXV_OK);
    EXPECT_EQ(at(0x50030), shown.address + 64);
    return pipe.registers.writes.size();
  };
  EXPECT_GT(count_writes(), kAddresses);
  EXPECT_EQ(count_writes(), kAddresses);
  const std::function<void()> changes[] = {
      [&] { ++shown.destination.x; },       [&] { shown.surface->colour_space = 12; },
      [&] { shown.edges[0] = 5; },          [&] { first.mark_all_registers_dirty(); },
      [&] { first.did_power_on(); },        [&] { first.did_stop(); },
      [&] { shown.surface->brightest = 9; }};
  for (const auto& change : changes) {
    change();
    EXPECT_GT(count_writes(), kAddresses) << &change - changes;
    EXPECT_EQ(count_writes(), kAddresses) << &change - changes;
  }
}

TEST_F(LayerPipe, UsesSeparateScalingFiltersForCompressedSurfaces) {
  constexpr u64 kWeight = 0x53A18;  // register with the horizontal weight of the filter's middle tap
  GXV::LayerScaler scaler;
  const auto weight = [&](bool is_compressed, bool expands_alpha) {
    scaler.program({pipe.stream, 0}, {.planes = {{{200, 100}, {200, 100}}},
                                      .destination = {100, 50},
                                      .is_compressed = is_compressed,
                                      .expands_alpha = expands_alpha});
    return at(kWeight);
  };
  const u32 plain = weight(false, false);
  EXPECT_NE(weight(true, true), plain);
  EXPECT_EQ(weight(false, true), plain);
}

// The scaler mixes a changed pixel with its neighbours, even if the layer keeps its size.
TEST_F(LayerPipe, PartialUpdatesIncludeNeighboursOfChangedPixels) {
  GXV::Layer& shown = request->layers[0];
  shown = layer('BGRA', 4);
  shown.source = {0, 0, 300, 80};
  shown.destination = {20, 10, 300, 80};
  request->swap.enabled = 1;
  request->swap.has_active_region = 1;
  request->swap.active_region = {40, 30, 10, 10};
  const auto find = [&] {
    GXV::LayerCrossbar crossbar(*request, {});
    EXPECT_EQ(first.program_layer(*request, crossbar.planes[0]), GXV_OK);
    crossbar.planes[0].has_new_layout = false;
    auto region = find_active_region(*request, crossbar);
    return region && map_active_region_to_panel(*region) ? region->mapped : Rectangle{};
  };
  EXPECT_EQ(find(), (Rectangle{60, 40, 10, 10}));
  GXV::Property<GXV::RuntimeProperty::disableDisplayOptimize> forbidden(pipe.properties, 3);
  first.mark_all_registers_dirty();
  EXPECT_EQ(find(), (Rectangle{56, 36, 18, 18}));
}

TEST_F(LayerPipe, RejectsATiledMemoryLayoutInTheSecondPlane) {
  GXV::Layer shown = layer('420v', 1);
  HostSurface& surface = *shown.surface;
  surface.has_planes = 1;
  surface.plane_count = 2;
  for (SurfacePlane& plane : surface.planes) plane = {.width = 64, .height = 64, .bytes_per_element = 1};
  EXPECT_EQ(program(first, shown), GXV_OK);
  shown.surface = make<GXV::Surface>(surface);
  shown.surface->planes[1].tiling = SurfacePlane::kTwiddled;
  EXPECT_EQ(program(first, shown), GXV_ERROR);
}
}  // namespace
