// needs: sense/optical/algorithm_table.cpp kernel/scheduler kernel/threads
#include "sense/variants/second_generation/optical/data_layer.h"

#include <gtest/gtest.h>

#include "sense/optical/host/frame_container.h"
#include "sense/skin_contact/episodes/pimbo.h"

PimboSettings pimbo_settings;
void optical_send_container(u32, std::span<const SectionView>) {}

namespace {
TEST(OpticalDataLayer, AlgorithmFrameNumbersDoNotWrapAt16Bits) {
  constexpr u32 kFrames = 0x1'0001;
  constexpr u8 kAlgorithm = 2;
  static u32 number;
  static optical_alg_desc algorithm{
      .state = kAlgorithmRuns, .alg_id = kAlgorithm, .process = [](const AlgorithmInput& input) {
        number = input.head.number;
        return 0u;
      }};
  optical_alg_register(kHeartRateGroup, kPrimaryList, &algorithm);
  SecondOpticalFrame frame{};
  frame.context.running = 1 << kAlgorithm;
  frame.keys = {.requests = 1 << 3, .count = 1, .codes = {}};
  frame.sample[0] = {.rate = 256, .type = 1};
  for (u32 i = 0; i < kFrames; ++i) optical_dal_process(&frame);
  EXPECT_EQ(number, kFrames - 1);
}

TEST(OpticalDataLayer, FrameNumbersForTheHostRestartAtZeroAfter255) {
  constexpr u32 kFrames = 257;
  restart_context_numbers();
  SecondOpticalFrame frame{};
  for (u32 i = 0; i < kFrames; ++i) optical_dal_process(&frame);
  EXPECT_EQ(frame.context_section.number, 0u);
}
}  // namespace
