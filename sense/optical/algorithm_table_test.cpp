#include <gtest/gtest.h>

#include <algorithm>

#include "sense/optical/algorithm.h"

namespace {
TEST(AlgorithmTable, RegistersUpToEightAlgorithmsPerGroup) {
  static optical_alg_desc algorithms[9];
  u32 starts = 0;
  static u32* counter = &starts;
  for (u8 i = 0; i < 9; ++i) {
    algorithms[i] = {.alg_id = static_cast<u8>(i + 1), .start = [] { return ++*counter; }};
    EXPECT_EQ(optical_alg_register(kHeartRateGroup, kPrimaryAlgorithmList, &algorithms[i]),
              std::min(i + 1, 8));
  }
  EXPECT_EQ(optical_alg_register(kFerraneGroup, kAuxiliaryAlgorithmList, &algorithms[8]), 0u);
  optical_alg_desc* found;
  EXPECT_EQ(optical_alg_find_by_id(kHeartRateGroup, kPrimaryAlgorithmList, &found, 9), 1u);
  EXPECT_EQ(optical_alg_find_by_id(kHeartRateGroup, kPrimaryAlgorithmList, &found, 3), 0u);
  EXPECT_EQ(found, &algorithms[2]);
  EXPECT_EQ(optical_alg_get(kVandrelGroup, kAuxiliaryAlgorithmList, &found, 0), 1u);

  algorithms[1].state = algorithms[4].state = kAlgorithmPending;
  EXPECT_EQ(optical_alg_running_mask_all(), 0u);
  optical_alg_start_pending(kHeartRateGroup, kPrimaryAlgorithmList);
  EXPECT_EQ(starts, 2u);
  EXPECT_EQ(optical_alg_running_mask_all(), 1u << 2 | 1u << 5);
  EXPECT_EQ(optical_alg_enabled_mask_all(), 1u << 0) << "there are no other devices";
  static optical_alg_desc others[2];
  optical_alg_register(kFerraneGroup, kPrimaryAlgorithmList, &others[0]);
  optical_alg_register(kVandrelGroup, kPrimaryAlgorithmList, &others[1]);
  EXPECT_EQ(optical_alg_enabled_mask_all(), 0x0A01u);
}
}  // namespace
