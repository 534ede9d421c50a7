#include "sense/heart_rate/wrist/client.h"

#include <gtest/gtest.h>

#include <cstring>

#include "sense/accelerometer/accelerometer.h"
#include "sense/heart_rate/native/reports.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/state_report.h"
#include "sense/platform/timebase.h"

u32 comm_iface_send(u8, const void* report, u32 length, u32) { return telurix_report_route(report, length); }
u32 telurix_iface_send(const void* report, u32 length) {
  return comm_iface_send(kTelurix, report, length, kSendImmediately);
}
u32 telurix_iface_send_wake(const void* report, u32 length) { return telurix_iface_send(report, length); }
void comm_wake_host(u8) {}

namespace {
bool is_requested;      // whether the always-on processor sends samples for the wrist client
void (*before_stop)();  // called when the wrist client stops the samples, before the stop takes effect
}  // namespace

void accel_svc_client_enable(u8, u32) {}
void accel_svc_request_start(u8, u32, u8) { is_requested = true; }
void accel_svc_request_stop(u8) {
  if (before_stop) before_stop();
  is_requested = false;
}

namespace {
TEST(WristClient, SendsTheLatestWearStateWhenTheHostCanReceiveAgain) {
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
  EXPECT_EQ(set_wear_detector_settings({.detector = 0, .threshold = 100, .min_percent = 50, .windows = 1}),
            IoStatus::ok);
  listen(1);
  EXPECT_EQ(first_rule(), std::vector<u8>{WearDetector::kUnknown});
  host_has_space = false;
  listen(30);
  host_has_space = true;
  StateReport::send_pending();
  EXPECT_EQ(first_rule(), (std::vector<u8>{WearDetector::kUnknown, WearDetector::kNotWorn}));
  listen(1);
  EXPECT_EQ(first_rule().size(), 2u);
}

// The motion reports contain the state of the first rule. A change of the rule discards the scores that led to it.
TEST(WristClient, WearStateIsUnknownAfterARuleChange) {
  const accel_sample sample{.z = 65536};
  const auto reported_state = [&] {
    reports.clear();
    while (reports.empty() || reports.back()[0] != 0x52) wrist_accel_client(&sample);
    return reports.back()[12] >> 1;
  };
  wrist_settings.classifies = 0;
  EXPECT_EQ(enable_wrist_motion_reports(1), IoStatus::ok);
  EXPECT_EQ(reported_state(), WearDetector::kNotWorn);
  EXPECT_EQ(set_wear_detector_settings({.detector = 0, .threshold = 100, .min_percent = 50, .windows = 1}),
            IoStatus::ok);
  EXPECT_EQ(reported_state(), WearDetector::kUnknown);
}

// While no client requests samples, none arrive, and the wrist may turn.
TEST(WristClient, SendsNoAccelerationFromBeforeAPause) {
  const u64 period = sensing_second / 100;
  accel_sample sample{.time = sensing_second, .x = 65536};
  const auto receive = [&](u32 seconds) {
    for (u32 i = 0; i < seconds * 100; ++i, sample.time += period) wrist_accel_client(&sample);
  };
  EXPECT_EQ(enable_wrist_motion_reports(1), IoStatus::ok);
  receive(20);
  EXPECT_EQ(enable_wrist_motion_reports(0), IoStatus::ok);
  receive(1);

  sample.time += 3600 * sensing_second;
  sample.x = -65536;
  reports.clear();
  EXPECT_EQ(enable_wrist_motion_reports(1), IoStatus::ok);
  receive(20);
  EXPECT_GE(reports.size(), 14u);
  for (const auto& report : reports) {
    s32 oldest;
    std::memcpy(&oldest, &report[16], sizeof oldest);
    EXPECT_LT(oldest, 0);
  }
}

// A restarted host may disable the reports although they are already off. Other clients' samples then still arrive.
TEST(WristClient, SendsOneLastReportAfterTwoRequestsToStop) {
  const accel_sample sample{.z = 65536};
  EXPECT_EQ(enable_wrist_motion_reports(1), IoStatus::ok);
  reports.clear();
  for (u32 i = 0; i < 2; ++i) {
    EXPECT_EQ(enable_wrist_motion_reports(0), IoStatus::ok);
    wrist_accel_client(&sample);
  }
  EXPECT_EQ(reports.size(), 1u);
}

// While the wrist client stops the accelerometer's samples, the host's thread can enable the reports again. The client
// must then restart the samples.
TEST(WristClient, RestartsTheAccelerometerWhenReportsAreReenabled) {
  const accel_sample sample{.z = 65536};
  EXPECT_EQ(enable_wrist_motion_reports(1), IoStatus::ok);
  EXPECT_EQ(enable_wrist_motion_reports(0), IoStatus::ok);
  wrist_accel_client(&sample);
  EXPECT_FALSE(is_requested);

  EXPECT_EQ(enable_wrist_motion_reports(1), IoStatus::ok);
  EXPECT_EQ(enable_wrist_motion_reports(0), IoStatus::ok);
  before_stop = [] { EXPECT_EQ(enable_wrist_motion_reports(1), IoStatus::ok); };
  wrist_accel_client(&sample);
  before_stop = nullptr;
  EXPECT_TRUE(is_requested);
}
}  // namespace
