#include "sense/touch/contacts/blobs.h"

#include <gtest/gtest.h>

#include "sense/touch/contacts/blob_shape.h"

namespace {
struct Drawn {
  Node node;
  s16 value;
};

struct BlobsTest : testing::Test {
  BlobsTest() {
    for (s32 row = 0; row < static_cast<s32>(kGridRows); ++row)
      for (s32 column = 0; column < static_cast<s32>(kGridColumns); ++column)
        grid.positions[row][column] = {static_cast<s16>(100 * column), static_cast<s16>(100 * row)};
  }
  std::span<TouchBlob> find(std::initializer_list<Drawn> drawing) {
    image = {};
    for (const auto& [node, value] : drawing) image[node] = value;
    find_blobs(grid, rules, image, contacts);
    measure_blobs(grid, rules, image, contacts);
    return contacts.live_blobs();
  }

  void increase_pitch() {
    for (auto& row : grid.positions)
      for (TouchPosition& place : row) place = {static_cast<s16>(5 * place.x), static_cast<s16>(5 * place.y)};
  }

  TouchGrid grid{.rows = 8, .columns = 6};
  ContactRules rules{.min_peak = 120};
  TouchImage image;
  TouchContacts contacts = {};
};

TEST_F(BlobsTest, AreIgnoredIfTheirSignalIsTooWeak) {
  EXPECT_TRUE(find({{{4, 3}, 120}}).empty());
  EXPECT_TRUE(find({{{1, 1}, 200}}).empty()) << "smoothed, and higher in a corner";
  EXPECT_EQ(find({{{1, 1}, 302}}).size(), 1u);

  const auto alone = find({{{4, 3}, 200}});
  ASSERT_EQ(alone.size(), 1u);
  EXPECT_EQ(alone[0].size, 1);
  EXPECT_EQ(alone[0].peak, 198);
  EXPECT_EQ(alone[0].strength, 198 * 65 / 1024);
  EXPECT_EQ(alone[0].position, (TouchPosition{300, 400}));

  ASSERT_EQ(find({{{4, 3}, 122}}).size(), 1u);
  EXPECT_EQ(image[Node(4, 3)], (60 - 40) * 120 / 24) << "a blob ends softly";
}

TEST_F(BlobsTest, AdjacentNodesOfEqualStrengthFormOneBlob) {
  const auto blobs = find({{{4, 3}, 500}, {{4, 4}, 500}, {{5, 3}, 500}, {{5, 4}, 500}});
  ASSERT_EQ(blobs.size(), 1u);
  EXPECT_EQ(blobs[0].size, 4);
  EXPECT_EQ(blobs[0].peak_node(), (Node{4, 4}));
  EXPECT_EQ(blobs[0].shape.aspect, 256) << "it is round";
}

TEST_F(BlobsTest, MergeUnlessAValleySeparatesThem) {
  const auto sizes = [&](s16 valley) {
    u32 blobs = 0;
    for (const TouchBlob& blob : find({{{4, 2}, 402}, {{4, 3}, valley}, {{4, 4}, 402}}))
      blobs += blob.size > 0;
    return blobs;
  };
  EXPECT_EQ(sizes(382), 1u);
  EXPECT_EQ(sizes(381), 2u) << "243 of 256 parts";
}

TEST_F(BlobsTest, HaveTheOrientationOfTheirLongAxis) {
  const auto across = find({{{4, 2}, 500}, {{4, 3}, 600}, {{4, 4}, 500}});
  EXPECT_EQ(across[0].shape.orientation, 0);
  const auto down = find({{{3, 3}, 500}, {{4, 3}, 600}, {{5, 3}, 500}});
  EXPECT_EQ(down[0].shape.orientation, 16384);
  EXPECT_GT(down[0].shape.major, down[0].shape.minor);
}

TEST_F(BlobsTest, HaveNoWidthIfTheirNodesFormADiagonalLine) {
  increase_pitch();
  const auto blobs = find({{{2, 2}, 151}, {{3, 1}, 307}});
  ASSERT_EQ(blobs.size(), 1u);
  EXPECT_EQ(blobs[0].size, 2);
  EXPECT_GT(blobs[0].shape.major, 500);
  EXPECT_EQ(blobs[0].shape.minor, 0);
}

// A blob in a corner of the glass is probably not a finger if its density is low compared with its strength. The rules
// for each kind of glass determine the limit.
TEST_F(BlobsTest, DiffuseCornerBlobsAreRatedTooWideForAFinger) {
  increase_pitch();
  const auto score = [&](s32 min_density) {
    rules.min_density = min_density;
    return find({{{1, 1}, 500},
                 {{1, 2}, 450},
                 {{1, 3}, 400},
                 {{1, 4}, 350},
                 {{2, 1}, 450},
                 {{3, 1}, 400},
                 {{4, 1}, 350}})[0]
        .width_score;
  };
  EXPECT_EQ(score(89), 136);
  EXPECT_EQ(score(153), 193);
}

TEST_F(BlobsTest, AreLimitedToSix) {
  EXPECT_EQ(find({{{2, 2}, 500},
                  {{2, 5}, 500},
                  {{4, 2}, 500},
                  {{4, 5}, 500},
                  {{6, 2}, 500},
                  {{6, 5}, 500},
                  {{8, 3}, 500}})
                .size(),
            6u);
}
}  // namespace
