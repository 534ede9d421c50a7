#include "display/pipeline/pipe/run_mode.h"

#include <gtest/gtest.h>

#include <vector>

namespace {
using enum GXV::RunMode;
using Modes = std::vector<GXV::RunMode>;

TEST(RunMode, ChangesThroughTheRequiredIntermediateModes) {
  const struct {
    GXV::RunMode from;
    Modes way;
  } cases[] = {{off, {direct, automatic, streamed}}, {off, {direct, normal}},
               {normal, {direct, automatic}},        {normal, {direct, automatic, streamed}},
               {streamed, {automatic, direct, off}}, {streamed, {automatic, direct, normal}},
               {automatic, {direct, normal}},        {normal, {direct, off}}};
  for (const auto& [from, way] : cases) {
    Modes found;
    for (GXV::RunMode mode = from; mode != way.back() && found.size() < way.size();)
      found.push_back(mode = GXV::next_state(mode, way.back()));
    EXPECT_EQ(found, way);
  }
}
}  // namespace
