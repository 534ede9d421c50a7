#include <gtest/gtest.h>

#include <cstring>

#include "display/compensation/compensator.h"
#include "display/compensation/sampler.h"

namespace {
constexpr u32 kOne = 0x1'0000;
constexpr TableVersion kVersions[] = {{1, TableFormat::gains},
                                      {2, TableFormat::gains_with_key_range},
                                      {3, TableFormat::grid},
                                      {4, TableFormat::one_value_per_entry}};

std::unique_ptr<CompensationTable> read(std::vector<u32> words, bool is_swapped = false) {
  if (is_swapped)
    for (u32& word : words) word = __builtin_bswap32(word);
  return TableCompensator::new_from_data(
      {reinterpret_cast<const u8*>(words.data()), words.size() * sizeof(u32)}, kVersions);
}

TEST(CompensationTable, LoadsAllFourFormatsOfFactoryData) {
  const std::vector<u32> gains{1, 10, 1, 2, 3, 20, 4, 5, 6};
  for (const bool is_swapped : {false, true}) {
    const auto table = read(gains, is_swapped);
    ASSERT_TRUE(table);
    EXPECT_EQ(table->entry(1).key, 20);
    EXPECT_EQ(table->entry(1).gains, (ColourGains{4, 5, 6}));
  }
  const auto gains_with_key_range = read({2, 5, 50, 0x8000, 9, 8, 0, 10, 1u << 30, 1u << 29, 3u << 29});
  ASSERT_TRUE(gains_with_key_range);
  EXPECT_EQ(gains_with_key_range->entry(0).gains, (ColourGains{kOne, kOne / 2, kOne * 3 / 2}));
  EXPECT_EQ(gains_with_key_range->range().highest_value, 9);
  EXPECT_EQ(gains_with_key_range->range().scale, 0x8000u);

  std::vector<u32> grid{3, 0, 99, kOne, 0, 0, 0, 2, 2, 10, 20};
  for (const u32 row : {100u, 200u}) {
    grid.push_back(row);
    for (u32 i = 0; i < 6; ++i) grid.push_back(row / 100 << 30 >> (i / 3 + 1));
  }
  auto table = read(grid);
  ASSERT_TRUE(table);
  EXPECT_TRUE(table->select_row(150));
  EXPECT_FALSE(table->select_row(150));
  EXPECT_EQ(table->lookup_interpolated(10)[0], kOne * 3 / 4);  // the gain is between 0.5 and 1.0
  grid.push_back(0);
  EXPECT_FALSE(read(grid));
  EXPECT_FALSE(read({5, 10, 1, 2, 3}));
  EXPECT_FALSE(read({1, 10, 1, 2}));
  EXPECT_FALSE(read({1, 20, 1, 2, 3, 10, 4, 5, 6}));  // the keys are not sorted
  EXPECT_FALSE(read({4, 1023, 17, 0, 236}));
  EXPECT_EQ(read({4, 0, 236, 1023, 17})->lookup_interpolated(1023)[0], 17u);
}

TEST(CompensationTable, InterpolatesBetweenItsKeys) {
  constexpr CompensationTable::Entry kEntries[] = {{-10, {0, 7, 100}}, {10, {100, 7, 0}}, {20, {200, 7, 3}}};
  const CompensationTable table(kEntries);
  const struct {
    s32 key;
    ColourGains gains;
  } cases[] = {{-99, {0, 7, 100}}, {-10, {0, 7, 100}}, {0, {50, 7, 50}}, {10, {100, 7, 0}},
               {15, {150, 7, 2}},  {20, {200, 7, 3}},  {99, {200, 7, 3}}};
  for (const auto& [key, gains] : cases) EXPECT_EQ(table.lookup_interpolated(key), gains) << key;
}

TEST(CompensationTable, AllowsTwoEntriesWithTheSameKey) {
  constexpr CompensationTable::Entry kEntries[] = {
      {0, {1, 0, 0}}, {0, {2, 0, 0}}, {9, {2, 0, 0}}, {9, {3, 0, 0}}};
  ASSERT_TRUE(CompensationTable::is_valid_table(kEntries));
  const CompensationTable table(kEntries);
  for (const auto& [key, gain] : {std::pair(0, 1u), {1, 2}, {9, 2}, {10, 3}})
    EXPECT_EQ(table.lookup_interpolated(key)[0], gain) << key;
}

TEST(CompensationTable, AppliesTheColourMatrixToTheGainsOnlyOnce) {
  constexpr CompensationTable::Entry kEntries[] = {{0, {kOne, kOne / 2, kOne / 4}}, {1, {kOne, kOne, kOne}}};
  CompensationTable table(kEntries);
  GXV::MatrixHandler matrix(0);
  MatrixRecord swap{};  // swaps red and green
  swap[4] = swap[6] = swap[11] = kOne32;
  for (int i = 0; i < 2; ++i) {  // the second pass checks that the table starts from the measured gains again
    matrix.set(swap);
    table.normalize_by_matrix(matrix);
    EXPECT_EQ(table.lookup_interpolated(0), (ColourGains{kOne / 2, kOne, kOne / 4}));
  }
}

TEST(GainSampler, StoresCloseTemperaturesInSeparateHardwareEntries) {
  constexpr s32 kDegree = 1 << 16;
  constexpr CompensationTable::Entry kEntries[] = {
      {0, {kOne, 0, 0}}, {1 * kDegree, {kOne / 2, 0, 0}}, {32 * kDegree, {0, 0, kOne}}};
  GainSampler sampler(4 * kDegree);
  const GainSampler::Words words = sampler.sample(CompensationTable(kEntries));
  EXPECT_EQ(words[0], 0x8'0000u);
  EXPECT_EQ(words[1], 0x4'0000u);  // entry 0, the nearest one to 1 degree, already belongs to 0 degrees
  EXPECT_EQ(words[2 * 17 + 16], 0x8'0000u);
  EXPECT_EQ(sampler.table_key_to_position(0), 0);
  EXPECT_EQ(sampler.table_key_to_position(kDegree), 4 * kDegree);
  EXPECT_EQ(sampler.table_key_to_position(99 * kDegree), 64 * kDegree);
}
}  // namespace
