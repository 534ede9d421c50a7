// needs: display/pipeline/register_stream.cpp display/pipeline/pixel_format.cpp soc/storage.cpp
#include "display/blocks/layer_pipe.h"

#include <gtest/gtest.h>

#include "display/native/pipe.h"

namespace {
struct LayerPipe : testing::Test {
  NativePipe pipe;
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

TEST_F(LayerPipe, SaysWhereTheLayerIsAndWhereItGoes) {
  GXV::UPBlock_GenPipe_v2 second(pipe, 1);
  const GXV::Layer shown = layer('BGRA', 4);
  second.program_layer(&shown);
  const struct {
    u64 offset;
    u32 value;
  } expected[] = {
      {0x58004, 0x8000'0000}, {0x59004, 0x8000'0000},  // on
      {0x58030, 0x4000'0040}, {0x5900C, 0x4000'0040},  // start
      {0x58040, 0x4003'2040}, {0x59014, 0x4003'2040},  // end
      {0x58060, 2048},        {0x58068, 0x0001'0002}, {0x58070, 0x012C'0028},
      {0x5807C, 0x0005'0006}, {0x58080, 0x0064'0050}, {0x580C0, 3 << 20},
      {0x580D8, 1 << 19},     {0x50004, 0},  // the first pipe is left alone
  };
  for (const auto& [offset, value] : expected)
    EXPECT_EQ(pipe.registers.get(offset), value) << std::hex << offset;

  second.program_layer(nullptr);
  EXPECT_EQ(pipe.registers.get(0x58004), 0u);
  EXPECT_EQ(pipe.registers.get(0x59004), 0u);
}

TEST_F(LayerPipe, TellsTheFormatsApart) {
  GXV::UPBlock_GenPipe_v2 first(pipe, 0);
  const struct {
    u32 format, bytes_per_pixel, word;
  } cases[] = {
      {'BGRA', 4, 0x057C'8000}, {'RGBA', 4, 0x0578'C000}, {'L565', 2, 0x087C'8000}, {'w30r', 4, 0x017C'8000}};
  for (const auto& [format, bytes_per_pixel, word] : cases) {
    const GXV::Layer shown = layer(format, bytes_per_pixel);
    first.program_layer(&shown);
    EXPECT_EQ(pipe.registers.get(0x5001C), word) << std::hex << format;
    EXPECT_EQ(pipe.registers.get(0x51008), word);
  }
}
}  // namespace
