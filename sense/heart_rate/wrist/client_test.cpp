#include "sense/heart_rate/wrist/client.h"

#include <gtest/gtest.h>

#include "sense/accelerometer/accelerometer.h"
#include "sense/heart_rate/native/reports.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/state_report.h"

u32 comm_iface_send(u8, const void* report, u32 length, u32) { return telurix_report_route(report, length); }
u32 telurix_iface_send(const void* report, u32 length) {
  return comm_iface_send(kTelurix, report, length, kSendPlain);
}
u32 telurix_iface_send_wake(const void* report, u32 length) { return telurix_iface_send(report, length); }
void comm_wake_host(u8) {}
void accel_svc_request_start(u8, u32, u8) {}
void accel_svc_request_stop(u8) {}

namespace {
TEST(WristClient, SendsTheLatestWearDecisionOnceTheHostHasRoom) {
  constexpr u32 kSamplesOfAScore = 250;
  const auto listen = [](u32 scores) {
    accel_sample sample{.z = 65536};
    for (u32 i = 0; i < scores * kSamplesOfAScore; ++i) wrist_accel_client(&sample);
  };
  const auto first_rule = [] {
    std::vector<u8> states;
    for (const auto& report : reports)
      if (report[0] == 0x50 && report[11] == 0) states.push_back(report[12]);
    return states;
  };
  wrist_settings.classifies = 1;
  EXPECT_EQ(wrist_change_rule({.rule = 0, .threshold = 100, .percent = 50, .windows = 1}), IoStatus::ok);
  listen(1);
  EXPECT_EQ(first_rule(), std::vector<u8>{WristRule::kUnknown});
  host_has_room = false;
  listen(30);
  host_has_room = true;
  StateReport::send_owed();
  EXPECT_EQ(first_rule(), (std::vector<u8>{WristRule::kUnknown, WristRule::kNo}));
  listen(1);
  EXPECT_EQ(first_rule().size(), 2u);
}
}  // namespace
