#include "sense/platform/service_device/device_operations.h"

#include <gtest/gtest.h>

#include "kernel/time/timer.h"
#include "sense/platform/dock/tl_scm.h"

u64 _ksq_timebase_now() { return 7; }
u64 _ksq_timer_ticks_to_us(u64 ticks) { return ticks; }
tl_scm_registration tl_scm_ep_register(u8, const HidRequests*) { return kTlRegistered; }
u32 tl_scm_send(u8, const comm_iovec*, u32, u32) { return 0; }
void tl_scm_wake_host() {}

namespace {
u32 board = 5;
HidPropertyStatus status;
constexpr HidProperty kProperties[] = {property(1, "board-rev", board)};
constexpr HidRequest kRequestTable[] = {{0x10, reads(board)}};
constexpr hid_device kDevice{
    .requests = {kRequestTable}, .reports = {}, .properties = {kProperties, &status}};

TEST(DeviceOperations, ReachTheRegisteredDevice) {
  ASSERT_EQ(comm_iface_register(kFerrane, &kDevice), 0u);
  hid_msg message{.header = {.type = kHidGet, .length = 1}, .report = 0x10};
  ferrane_hid_request_handler(&message);
  EXPECT_EQ(message.header.status, IoStatus::ok);
  EXPECT_EQ(message.header.length, 5);
  EXPECT_EQ(message.data[0], 5);

  u32 wanted = 9;
  comm_iovec value{&wanted, sizeof wanted};
  EXPECT_EQ(ferrane_prop_write(1, &value), kHidDone);
  EXPECT_EQ(board, 9u);
  EXPECT_NE(ferrane_prop_write(2, &value), kHidDone);
  EXPECT_EQ(ferrane_prop_read(1, &value), kHidDone);
  EXPECT_EQ(value.bytes, &board);
}

TEST(DeviceOperations, AreRefusedWithoutADevice) {
  hid_msg message{.header = {.type = kHidGet, .length = 1}, .report = 0x10};
  vandrel_hid_request_handler(&message);
  EXPECT_EQ(message.header.status, IoStatus::no_device);
  EXPECT_EQ(message.header.length, 1);
  comm_iovec value{};
  EXPECT_EQ(vandrel_prop_read(1, &value), kHidFailed);
  EXPECT_EQ(start_device(kVandrel), IoStatus::bad_argument);
}

TEST(DeviceOperations, TraceContainsTheLatestTwentyHidRequests) {
  for (u32 i = 0; i < 21; ++i) {
    hid_msg message{.header = {.type = i ? kHidGet : HidMessageType{0x82}, .length = 1}, .report = 0x10};
    hid_req_dispatch(bytes_of(&message), 9, &kDevice.requests, kFerrane);
    if (!i) {
      EXPECT_EQ(hid_req_trace.records[0].status, IoStatus::unsupported);
    }
  }
  EXPECT_EQ(hid_req_trace.count, 20u);
  EXPECT_EQ(hid_req_trace.next, 1u);
  EXPECT_EQ(hid_req_trace.records[0].status, IoStatus::ok) << "the oldest one is gone";
}
}  // namespace
