#include "display/colour/leakage_curve.h"

#include <gtest/gtest.h>

namespace {
TEST(NestedRecordReader, StopsAtTheEndOfTheInnerRecord) {
  const std::vector<u8> bytes{0, 0, 0, 0x80, 2, 0, 0, 0, 7, 8, 9};
  NestedRecordReader all(bytes);
  NestedRecordReader record(all, 9);
  EXPECT_EQ(record.read_rational(), -1073741824);
  EXPECT_EQ(record.read_byte(), 7);
  EXPECT_EQ(record.read_byte(), 0);
  EXPECT_TRUE(all.is_exhausted());
  EXPECT_EQ(all.read_byte(), 0);
}

TEST(LeakageCurve, UsesThePieceWhoseRangeContainsTheInput) {
  const CurveSegment curve[] = {
      {2, CurveSegment::kPower, {2, 3, 1, 4, 2}}, {1, CurveSegment::kPolynomial, {1, 0, -1}}, {0.5, 77, {}}};
  EXPECT_DOUBLE_EQ(evaluate_curve(curve, 2), 3 * 25 + 4);
  EXPECT_DOUBLE_EQ(evaluate_curve(curve, 1.5), 1.25);
  EXPECT_DOUBLE_EQ(evaluate_curve(curve, 0.2), 0.2);
  EXPECT_DOUBLE_EQ(evaluate_curve({}, 3), 3);
}
}  // namespace
