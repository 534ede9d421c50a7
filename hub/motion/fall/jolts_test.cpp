#include "hub/motion/fall/jolts.h"

#include <gtest/gtest.h>

namespace {
// The host receives this value, which must not depend on how long ago the jolt was.
TEST(Jolts, SpreadIsExactAtAnyPosition) {
  for (u32 position = 0; position < 119; ++position) {
    float changes[120]{};
    changes[position] = changes[position + 1] = 7.3f;
    EXPECT_NEAR(relative_deviation(changes), 0.25f, 1e-4f) << position;
  }
}
}  // namespace
