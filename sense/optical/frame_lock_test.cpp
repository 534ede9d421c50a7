// needs: sense/platform/interfaces/hid_requests.cpp
#include "sense/optical/frame_lock.h"

#include <gtest/gtest.h>

#include "kernel/native/processor.h"

namespace {
u8 setting = 1;
constexpr HidRequest kRequestTable[] = {{0x10, reads(setting), writes(setting)}};
constexpr HidRequests kRequests{kRequestTable};

TEST(OpticalTurns, RequestsWaitForTheEndOfAFrame) {
  native_start_threads();
  {
    const LockGuard frame(optical_frame_lock);
    native_start_thread(kTestThreadPriority + 1, [] {
      hid_msg message{.header = {.type = kHidSet, .length = 2}, .report = 0x10, .data = {2}};
      answer_request_with_lock<kRequests>(bytes_of(&message), sizeof message);
    });
    EXPECT_EQ(setting, 1);
  }
  EXPECT_EQ(setting, 2);
}
}  // namespace
