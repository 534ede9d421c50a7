#include "sense/touch/contacts/border.h"

#include <gtest/gtest.h>

#include "sense/touch/contacts/border_filter.h"

namespace {
// The value of an imaginary node beyond the sensor's border is a weighted sum of the nine nearest responses. The table
// contains the expected weights, in millionths.
TEST(BorderFilterTest, HasTheExpectedWeightsAtEdgesAndCorners) {
  constexpr auto kOf8Rows = border_filter<8, 6>(kBorderWeightsFor8Rows);
  constexpr auto kOf7Rows = border_filter<7, 6>(kBorderWeightsFor7Rows);
  const struct {
    const char* node;
    const BorderFilterRow& row;
    std::array<int, 9> millionths;
  } cases[] = {
      {"0,3", kOf8Rows[0], {0, 0, 677, 5178, 51102, 5169, 524, 0, 0}},
      {"before a corner", kOf8Rows[3], {0, 753, 7443, 7375, 66307, 11539, 2925, 0, 0}},
      {"top corner", kOf8Rows[4], {0, 2591, 2567, 23077, 91026, 23077, 2567, 2591, 0}},
      {"after a corner", kOf8Rows[5], {0, 0, 2925, 11539, 66307, 7375, 7443, 752, 0}},
      {"bottom corner", kOf8Rows[13], {0, 3583, 3550, 31916, 93972, 31916, 3550, 3583, 0}},
      {"7 rows: 0,3", kOf7Rows[0], {0, 0, 0, 3281, 40561, 3269, 0, 0, 0}},
      {"7 rows: top corner", kOf7Rows[4], {0, 1828, 1817, 20884, 77405, 20952, 2330, 2352, 0}},
      {"7 rows: a side", kOf7Rows[8], {0, 0, 524, 5163, 51033, 5163, 524, 0, 0}},
  };
  for (const auto& [node, row, millionths] : cases)
    for (std::size_t i = 0; i < row.size(); ++i)
      EXPECT_NEAR(row[i] * 1e6, millionths[i], 1.1) << node << ' ' << i;
}

struct BorderTest : testing::Test {
  // Draws a hill with its peak at `top`, and adds it to the first blob.
  void draw(Node top) {
    grid.for_each_node([&](Node node) {
      const s32 far = (node.row - top.row) * (node.row - top.row) +
                      (node.column - top.column) * (node.column - top.column);
      image[node] = static_cast<s16>(far > 4 ? 0 : 1000 >> far);
      if (image[node]) contacts.blobs[kFirstBlob].nodes.add(node);
    });
    extrapolate_border(grid, image, contacts);
    assign_border_nodes(grid, image, contacts);
  }

  TouchGrid grid{.rows = 8, .columns = 6};
  TouchImage image;
  TouchContacts contacts = {};
};

TEST_F(BorderTest, EstimatesSignalsOfAFingerBeyondTheSensorsEdge) {
  draw({1, 3});
  EXPECT_GT(image[Node(0, 3)], 300);
  EXPECT_LT(image[Node(0, 3)], 1000);
  EXPECT_TRUE(contacts.blobs[kFirstBlob].nodes.contains({0, 3}));
  EXPECT_EQ(image[Node(9, 3)], 0) << "the other side";
}

TEST_F(BorderTest, EstimatesNoSignalForFingersAwayFromTheEdge) {
  draw({4, 3});
  for_each_border_node(grid.rows, grid.columns,
                       [&](u32, const BorderNode& node) { EXPECT_EQ(image[node.at], 0); });
}

// A clean glass is one whose controller has already removed everything except touches.
TEST_F(BorderTest, EstimatesWeakerCornerSignalsOnCleanThanOnRawGlass) {
  grid.rows = 7;
  for (const Node node : {Node{1, 1}, Node{1, 2}, Node{2, 1}}) image[node] = 600;
  image[{2, 2}] = 1000;
  image[{3, 3}] = 400;
  TouchImage clean = image;
  extrapolate_border(grid, image, contacts);
  grid.is_clean = true;
  extrapolate_border(grid, clean, contacts);
  EXPECT_GT(image[Node(0, 0)], 0);
  EXPECT_EQ(clean[Node(0, 0)], 0);
}

TEST_F(BorderTest, EstimatesSignalsOfAFingerBeyondACorner) {
  draw({8, 6});
  EXPECT_GT(image[Node(9, 7)], 0);
  EXPECT_TRUE(contacts.blobs[kFirstBlob].nodes.contains({9, 7}));
}
}  // namespace
