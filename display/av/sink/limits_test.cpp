#include "display/av/sink/limits.h"

#include <gtest/gtest.h>

namespace {
TEST(SinkLimits, RejectLinksThatTheDisplayDoesNotSupport) {
  constexpr u32 kNoBandwidth = 0xE00002EC, kUnsupported = 0xE00002E6;
  const SinkLimits uhd{.character_rate = 600'000'000, .tmds_clock = 600'000'000, .tmds_clock_divisor = 4};
  SinkLimits slow = uhd, small = uhd;
  slow.tmds_clock = 340'000'000;
  slow.tmds_clock_divisor = 1;
  small.pixel_clock = 593'999'999;
  const struct {
    const char* what;
    SinkLimits limits;
    u32 clock;
    bool can_scramble;
    u32 status;
  } cases[] = {
      {"fast and scrambled", uhd, 594'000'000, true, 0},
      {"too fast to be sent plain", uhd, 594'000'000, false, kUnsupported},
      {"just slow enough for that", uhd, 340'000'000, false, 0},
      {"no slower clock for fast links", slow, 594'000'000, true, kNoBandwidth},
      {"too many pixels", small, 594'000'000, true, kNoBandwidth},
      {"no limits", {}, 594'000'000, true, 0},
  };
  for (const auto& each : cases) {
    const VideoLinkData link{.colour = {.depth = 8}, .timing = {.pixel_clock = each.clock}};
    const auto result = each.limits.validate(link, [&] { return each.can_scramble; });
    EXPECT_EQ(static_cast<u32>(result.status), each.status) << each.what;
  }
}
}  // namespace
