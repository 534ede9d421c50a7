// Sends random records to the blocks. Whatever the records contain, the blocks must be able to program the next frame.
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "display/blocks/colour/colour_manager.h"
#include "display/blocks/colour/prc.h"
#include "display/blocks/colour/white_point.h"
#include "display/blocks/dimming/pixel_compensation.h"
#include "display/blocks/statistics/light.h"
#include "display/blocks/swmpr.h"
#include "display/native/pipe.h"

namespace {
struct NoProcessor final : GXV::UPBlock_PCC_v1::Processor {
  GXVStatus set_power(bool) override { return GXV_OK; }
  void run() override {}
};

TEST(DisplayBlocks, CanProgramFramesAfterRandomHostRecords) {
  constexpr int kSteps = 10'000;
  constexpr struct {
    u32 type, size, parameters;
  } kRecords[] = {{0, 384, 1},   {1, 1788, 0},  {2, 1548, 3},  {3, 1024, 0},
                  {19, 4048, 1}, {20, 1488, 0}, {24, 3360, 0}, {28, 168, 4}};
  constexpr u32 kFigures[] = {0,  1,  2,  3,       4,       17,          18,          19,
                              20, 21, 64, 1 << 16, 1 << 30, 0x7FFF'FFFF, 0x8000'0000, ~0u};
  std::mt19937 random;
  const auto figure = [&] { return random() % 4 ? kFigures[random() % std::size(kFigures)] : u32(random()); };

  NativePipe pipe;
  pipe.width = 396;
  pipe.height = 484;
  GXV::MatrixHandler primary{0};
  PanelCompensation compensation{pipe, primary};
  NoProcessor processor;
  GXV::UPBlock_PRC_v2 prc{pipe};
  GXV::UPBlock_ColorManager colours{pipe, prc};
  GXV::UPBlock_WPC_UC white_point{pipe, compensation};
  GXV::UPBlock_ALSS_v1 light{pipe};
  GXV::UPBlock_PCC_v1 dimming{pipe, processor};
  GXV::UPBlock_SWMPR panel{pipe};
  GXV::UPBlock* const blocks[] = {&prc, &colours, &white_point, &light, &dimming};
  compensation.did_boot();
  panel.did_boot();
  panel.activate();
  for (GXV::UPBlock* const block : blocks) ASSERT_TRUE(block->did_boot() && block->did_power_on());

  const auto request = make<GXV::SwapRequest>();
  for (int i = 0; i < kSteps; ++i) {
    const auto& [type, size, count] = kRecords[random() % std::size(kRecords)];
    std::vector<u64> parameters(count);
    for (u64& each : parameters) each = random() % 8 ? random() % 3 : figure();
    // Usually changes some words of a valid record.
    std::vector<u8> record(size);
    if (random() % 4) static_cast<void>(pipe.block_data.get_block_data(type, parameters, record));
    for (u32 changes = random() % 12; changes; --changes) {
      const u32 word = figure(), words = size / 4;
      std::memcpy(&record[random() % (random() % 3 ? 20 : words) * 4], &word, sizeof word);
    }
    record[0] = static_cast<u8>(random() % 5);
    static_cast<void>(pipe.block_data.set_block_data(type, parameters, record));
    compensation.set_level(figure());
    compensation.temperature.set_temperature(static_cast<s32>(figure()));
    panel.set_brightness(static_cast<u16>(figure()), random() % 2);
    for (GXV::UPBlock* const block : {blocks[0], blocks[1], blocks[2], blocks[3]})
      EXPECT_EQ(block->program_frame(*request, false), GXV_OK);
    EXPECT_EQ(dimming.program_swap(*request, {}, false), GXV_OK);
  }
}
}  // namespace
