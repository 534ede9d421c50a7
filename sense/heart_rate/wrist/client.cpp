#include "sense/heart_rate/wrist/client.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "sense/accelerometer/accelerometer.h"
#include "sense/heart_rate/device/reports.h"
#include "sense/heart_rate/wrist/decimator.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/state_report.h"
#include "sense/platform/timebase.h"

WristSettings wrist_settings;

namespace {
constexpr u8 kMotionClientId = 13;
constexpr float kSampleUnit = 1.f / 65536;

WristClassifier classifier;
Decimator decimator;
u8 last_states[WristClassifier::kDetectorCount];
u32 sample_count;
u64 max_time;
// Whether the motion reports end. A last report, without samples, is then sent with the next accelerometer sample. The
// host expects this report after it has disabled the motion reports.
bool ends_motion;
struct {
  s32 axes[3];
  bool is_valid;
} first_sample;

#pragma pack(push, 1)
struct WearDetectorReport {
  u8 id = 0x50;
  u16 sequence;
  u64 time;
  u8 rule, state, zero = 0;
};
static_assert(sizeof(WearDetectorReport) == 14);
struct WearScoreReport {
  u8 id = 0x51;
  u16 sequence;
  u64 time;
  s32 variance;         // in 1/2^24 g^2
  u32 score, runs = 1;  // `runs`: number of starts since the image was started
  u64 processing_time;  // in microseconds
  u32 zero = 0;
};
static_assert(sizeof(WearScoreReport) == 35);
struct MotionReport {
  u8 id = 0x52;
  u16 sequence;
  u64 time;  // of the newest acceleration; the filters delay `samples`, the last of which is 3.8 seconds older
  u8 one = 1;
  // Bit 0: this is the last report and has no samples; bits 1 and 2: WearDetector::State of `classifier.detectors[0]`.
  u32 flags;
  // Eight per second, in 1/2^26 g. The filters make a constant acceleration 2 % too large.
  s32 samples[Decimator::kAxisCount][Decimator::kBlockSize];
};
static_assert(sizeof(MotionReport) == 112);
struct DecimatorReport {
  u8 id = 0x53;
  u16 sequence;
  u64 time;
  u16 first_axes_started;
  u8 last_axis_started;
  // Each value is the parity of a number of completed periods. For the first value, a period is 40 outputs of the
  // decimator's first stage; for the second value, it is 100 samples.
  u8 periods[2];
  s32 first_sample[3];
  u8 has_first_sample;
  u64 max_time;
};
static_assert(sizeof(DecimatorReport) == 37);
#pragma pack(pop)

template <typename Report>
void send_without_waking_host(Report&& report) {
  telurix_set_sequence_number(report);
  telurix_iface_send(&report, sizeof report);
}

void classify(const accel_sample& sample, u64 begin) {
  if (!classifier.add({static_cast<float>(sample.x) * kSampleUnit, static_cast<float>(sample.y) * kSampleUnit,
                       static_cast<float>(sample.z) * kSampleUnit}))
    return;
  for (u8 i = 0; i < WristClassifier::kDetectorCount; ++i) {
    const u8 state = classifier.wrist_rule_state(i);
    if (wrist_settings.reports_changes_only && state == last_states[i]) continue;
    last_states[i] = state;
    WearDetectorReport report{.time = sample.time, .rule = i, .state = state};
    telurix_set_sequence_number(report);
    static constinit StateReport state_reports[] = {StateReport(kTelurix), StateReport(kTelurix)};
    state_reports[i].send(&report, sizeof report, kSendImmediately);
  }
  if (wrist_settings.diagnostics & kClassifierReports) {
    send_without_waking_host(WearScoreReport{.time = sample.time,
                                             .variance = float_to_q_sat(24, classifier.variance()),
                                             .score = classifier.score(),
                                             .processing_time = microseconds_now() - begin});
  }
}

bool telurix_raw_report_send(MotionReport& report) {
  telurix_set_sequence_number(report);
  return telurix_iface_send_wake(&report, sizeof report) == 0;
}

void send_motion(const accel_sample& sample, bool is_last) {
  MotionReport report{.time = sample.time, .flags = u32{is_last} | u32{classifier.wrist_rule_state(0)} << 1};
  if (!is_last) std::memcpy(report.samples, decimator.block().data(), sizeof report.samples);
  if (!telurix_raw_report_send(report) || !is_last) return;
  ends_motion = false;
  comm_wake_host(kTelurix);
  if (wrist_settings.sends_motion) return;
  accel_svc_request_stop(kMotionClientId);
  // The host may have enabled the motion reports again just before the samples were stopped.
  if (wrist_settings.sends_motion)
    accel_svc_request_start(kMotionClientId, kAccelPeriodMicroseconds, kAccelLatencyInSamples);
}

void send_decimator_report(const accel_sample& sample) {
  // The decimator's first stage turns 100 samples into 40 outputs. Therefore, both periods that
  // DecimatorReport::periods counts take the same time, and its two values are always equal.
  const u8 has_started = decimator.has_started(), is_odd = sample_count / 100 & 1;
  DecimatorReport report{.time = sample.time,
                         .first_axes_started = static_cast<u16>(has_started * 0x0101),
                         .last_axis_started = has_started,
                         .periods = {is_odd, is_odd},
                         .first_sample = {has_started, 0x1280, 0},  // filler if there is no sample
                         .has_first_sample = first_sample.is_valid,
                         .max_time = max_time};
  if (first_sample.is_valid) std::memcpy(report.first_sample, first_sample.axes, sizeof report.first_sample);
  send_without_waking_host(report);
}

// After a pause, the decimator's filters would mix the acceleration from before and after it.
void restart_decimator_after_pause(u64 time) {
  static u64 last_time;
  if (time - std::exchange(last_time, time) < sensing_second) return;
  decimator.reset();
  first_sample.is_valid = false;
}

void decimate(const accel_sample& sample) {
  restart_decimator_after_pause(sample.time);
  if (!first_sample.is_valid) first_sample = {{sample.x, sample.y, sample.z}, true};
  const bool is_last = ends_motion;
  const bool is_complete =
      decimator.add({static_cast<float>(sample.x) * kSampleUnit, static_cast<float>(sample.y) * kSampleUnit,
                     static_cast<float>(sample.z) * kSampleUnit});
  if (is_complete) first_sample.is_valid = false;
  if (is_last || (is_complete && wrist_settings.sends_motion)) send_motion(sample, is_last);
  ++sample_count;
  if ((sample_count % 100 == 0 || is_last) && wrist_settings.diagnostics & kDecimatorReports)
    send_decimator_report(sample);
}
}  // namespace

void wrist_accel_client(const accel_sample* sample) {
  const u64 begin = microseconds_now();
  if (wrist_settings.classifies) classify(*sample, begin);
  decimate(*sample);
  max_time = std::max(max_time, microseconds_now() - begin);
}

void register_wrist_accel_client() {
  accel_svc_register_client(wrist_accel_client, {.id = kAccelWristClientId});
}

IoStatus enable_wrist_motion_reports(const u8& on) {
  if (on > 1) return IoStatus::bad_argument;
  ends_motion = !on && (ends_motion || wrist_settings.sends_motion);
  wrist_settings.sends_motion = on;
  if (on) {
    accel_svc_request_start(kMotionClientId, kAccelPeriodMicroseconds, kAccelLatencyInSamples);
    accel_svc_client_enable(kAccelWristClientId, 1);
  }
  return IoStatus::ok;
}

IoStatus set_wear_detector_settings(const WearDetectorSettingsRecord& change) {
  const auto& [rule, threshold, min_percent, windows] = change;
  if (rule >= WristClassifier::kDetectorCount || !min_percent || min_percent > 100 || !windows ||
      windows > 40)
    return IoStatus::not_permitted;
  classifier.detectors[rule].change_settings({threshold, min_percent, windows});
  return IoStatus::ok;
}

WearDetectorList wear_detector_settings() {
  WearDetectorList result;
  for (u8 i = 0; i < WristClassifier::kDetectorCount; ++i) {
    const auto [threshold, min_percent, windows] = classifier.detectors[i].settings();
    result.detectors[i] = {i, threshold, min_percent, windows};
  }
  return result;
}
