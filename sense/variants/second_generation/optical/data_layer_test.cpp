// needs: sense/optical/algorithm_table.cpp kernel/scheduler kernel/threads
#include "sense/variants/second_generation/optical/data_layer.h"

#include <gtest/gtest.h>

#include "sense/optical/host/frame_container.h"
#include "sense/skin_contact/episodes/pimbo.h"

PimboSettings pimbo_settings;
void optical_send_frame_container(u32, std::span<const SectionView>) {}

namespace {
TEST(OpticalDataLayer, AlgorithmFrameNumbersDoNotWrapAt16Bits) {
  constexpr u32 kFrames = 0x1'0001;
  constexpr u8 kAlgorithm = 2;
  static u32 number;
  static optical_alg_desc algorithm{
      .state = kAlgorithmRunning, .alg_id = kAlgorithm, .process = [](const AlgorithmInput& input) {
        number = input.head.number;
        return 0u;
      }};
  optical_alg_register(kHeartRateGroup, kPrimaryAlgorithmList, &algorithm);
  SecondGenerationFrame frame{};
  frame.context.running = 1 << kAlgorithm;
  frame.sample_codes = {.requests = 1 << 3, .count = 1, .codes = {}};
  frame.sample[0] = {.rate = 256, .type = 1};
  for (u32 i = 0; i < kFrames; ++i) optical_dal_process(&frame);
  EXPECT_EQ(number, kFrames - 1);
}

TEST(OpticalDataLayer, FrameNumbersForTheHostRestartAtZeroAfter255) {
  constexpr u32 kFrames = 257;
  restart_frame_numbers_of_algorithms();
  SecondGenerationFrame frame{};
  for (u32 i = 0; i < kFrames; ++i) optical_dal_process(&frame);
  EXPECT_EQ(frame.context_section.number, 0u);
}

// The skin contact gets every fourth frame here, so it learns of the restart later than the heart rate.
TEST(OpticalDataLayer, AlgorithmsWithDifferentRatesLearnOfARestartOnce) {
  constexpr u8 kHeartRate = 3, kSkinContact = 4;
  constexpr u64 kRequests = 1 << 1 | 1 << 4;
  struct Seen {
    u32 frames, restarts;
    void add(const AlgorithmInput& input) {
      ++frames;
      restarts += (input.status() & kFrameRestarted) != 0;
    }
  };
  static Seen heart_rate, skin;
  static optical_alg_desc algorithms[] = {
      {.state = kAlgorithmRunning,
       .alg_id = kHeartRate,
       .process = [](const AlgorithmInput& input) { return heart_rate.add(input), 0u; }},
      {.state = kAlgorithmRunning,
       .alg_id = kSkinContact,
       .resource = 1,
       .process = [](const AlgorithmInput& input) { return skin.add(input), 0u; }}};
  optical_alg_register(kHeartRateGroup, kPrimaryAlgorithmList, &algorithms[0]);
  optical_alg_register(kFerraneGroup, kPrimaryAlgorithmList, &algorithms[1]);
  SecondGenerationFrame frame{};
  frame.context.running = 1 << kHeartRate | 1 << kSkinContact;
  frame.sample_codes = {.requests = kRequests, .count = 2, .codes = {}};
  for (u32 i = 0; i < 12; ++i) {
    const u16 status = i == 1 ? kFrameRestarted : 0;
    frame.sample[0] = {.rate = 32, .status = status, .type = 1};
    frame.sample[1] = {.rate = 32, .status = status, .type = 9};
    optical_dal_process(&frame);
  }
  EXPECT_EQ(heart_rate.frames, 12u);
  EXPECT_EQ(heart_rate.restarts, 1u);
  EXPECT_EQ(skin.frames, 3u);
  EXPECT_EQ(skin.restarts, 1u);
}
}  // namespace
