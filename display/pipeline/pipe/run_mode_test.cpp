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
  } cases[] = {{off, {immediate, automatic, streamed}}, {off, {immediate, normal}},
               {normal, {immediate, automatic}},        {normal, {immediate, automatic, streamed}},
               {streamed, {automatic, immediate, off}}, {streamed, {automatic, immediate, normal}},
               {automatic, {immediate, normal}},        {normal, {immediate, off}}};
  for (const auto& [from, way] : cases) {
    Modes found;
    for (GXV::RunMode mode = from; mode != way.back() && found.size() < way.size();)
      found.push_back(mode = GXV::next_state(mode, way.back()));
    EXPECT_EQ(found, way);
  }
}
}  // namespace
