#include "sense/network/blob.h"

#include <gtest/gtest.h>

namespace {
std::array<u32, 5> extents(const nn_dimensions& dimensions) { return dimensions.d; }
}  // namespace

TEST(Blob, IsEmptyIfADimensionIsZero) {
  nn_blob blob{};
  float value;
  nn_blob_set(&blob, 2, 3, 0, 1, 1, &value);
  EXPECT_EQ(nn_blob_bytes(&blob), 0u);
  EXPECT_EQ(blob.data, nullptr);
  EXPECT_EQ(blob.shape.height, 3u);
  nn_blob_set(&blob, 2, 3, 4, 5, 6, &value);
  EXPECT_EQ(nn_blob_bytes(&blob), 2880u);
  EXPECT_EQ(blob.items, 30u);
}

TEST(Arena, AllocatesBlocksUntilItIsFull) {
  alignas(128) u8 region[384];
  nn_arena arena{.capacity = sizeof region, .used = 0, .base = region};
  nn_blob blob;
  nn_blob_alloc(&blob, &arena, {1, 1, 1, 1, 1});
  EXPECT_EQ(arena.used, 128u);
  nn_blob_alloc(&blob, &arena, {32, 1, 2, 1, 1});
  EXPECT_EQ(static_cast<void*>(blob.data), region + 128);
  EXPECT_DEATH(nn_blob_alloc(&blob, &arena, {1, 1, 1, 1, 1}), "");
  arena = {.capacity = 384};
  EXPECT_DEATH(nn_blob_alloc(&blob, &arena, {1, 1, 1, 1, 1}), "");
}

TEST(Shape, ListsAsManyDimensionsAsItsRank) {
  constexpr struct {
    nn_shape shape;
    s32 rank;
    std::array<u32, 5> d;
    const char* complaint;
  } kCases[] = {
      {{{1, 1, 163, 1, 1}}, 4, {1, 163, 1, 1}, ""},
      {{{2, 1, 2, 1, 32}}, 5, {32, 1, 2, 1, 2}, ""},
      {{{4, 1, 1, 1, 1}, 0}, 0, {}, "Invalid width: 4"},
      {{{4, 3, 1, 1, 1}, 1}, 1, {4}, "Invalid height: 3"},
      {{{4, 3, 2, 5, 6}, 2}, 2, {3, 4}, "Invalid channels: 2Invalid n_batch: 5Invalid seq len: 6"},
      {{{4, 3, 2, 1, 1}, 3}, 3, {2, 3, 4}, ""},
      {{{4, 1, 1, 1, 1}, 7}, 7, {}, "Invalid rank: 7"},
  };
  for (const auto& [shape, rank, d, complaint] : kCases) {
    testing::internal::CaptureStdout();
    const nn_dimensions resolved = nn_shape_resolve(shape);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), complaint);
    EXPECT_EQ(resolved.rank, rank) << complaint;
    EXPECT_EQ(extents(resolved), d) << complaint;
  }
}

TEST(Shape, CalculatesRowCountAndRowLength) {
  constexpr struct {
    nn_dimensions dimensions;
    bool by_last_axis;
    u64 outer, inner;
  } kCases[] = {
      {{{1, 30, 1, 1}, 4}, false, 1, 30},
      {{{1, 30, 1, 1}, 4}, true, 30, 1},
      {{{32, 1, 2, 1, 2}, 5}, false, 32, 4},
      {{{32, 1, 2, 1, 2}, 5}, true, 64, 2},
  };
  for (const auto& [dimensions, by_last_axis, outer, inner] : kCases) {
    const nn_rows rows = nn_outer_inner(dimensions, by_last_axis);
    EXPECT_EQ(rows.outer, outer);
    EXPECT_EQ(rows.inner, inner);
  }
}
