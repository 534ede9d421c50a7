#include "sense/kelsund/settings.h"

#include <gtest/gtest.h>

#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/votes.h"

namespace {
constexpr u32 kStream = 2;
std::optional<IoStatus> answer;
}  // namespace

u32 comm_iface_send(u8, const void*, u32, u32) { return 0; }
void client_level_vote(u32, ActivityLevel) { answer = kelsund_mode.request(kStream); }

// While the chip's thread completes a change of the mode, the host's thread can preempt it and request another change.
TEST(KelsundMode, RefusesRequestsUntilAChangeIsComplete) {
  kelsund_mode = {.current = kStream};
  EXPECT_FALSE(kelsund_mode.request(0));
  kelsund_mode_settle();
  EXPECT_EQ(answer, IoStatus::not_ready);
  EXPECT_EQ(kelsund_mode.current, 0u);
  EXPECT_FALSE(kelsund_mode.is_change_pending());
}
