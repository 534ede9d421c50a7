// Reports of the heart-rate device to the host. Each contains its number, a counter for its type, and the tag that the
// host has chosen:
//
//   struct Verdict { u8 id = 0x94; u16 sequence; u8 tag; u8 verdict; };
//   telurix_send(Verdict{.verdict = 1});
#pragma once
#include "common/types.h"

extern u8 report_tag;

u32 telurix_iface_send(const void* report, u32 length);
u32 telurix_iface_send_wake(const void* report, u32 length);
// Sends the report, and wakes the host if the running algorithms require it.
u32 telurix_report_route(const void* report, u32 length);

template <typename Report>
void telurix_set_sequence_number(Report& report) {
  static u16 sequence;
  report.sequence = sequence++;
  if constexpr (requires { report.tag; }) report.tag = report_tag;
}
template <typename Report>
u32 telurix_send(Report&& report) {
  telurix_set_sequence_number(report);
  return telurix_report_route(&report, sizeof report);
}

// Records of variable length, for debugging the algorithms.
enum BulkRecordType : u32 {
  kGainStepRecord = 32,
  kInvalidSampleCountsRecord = 33,
  kGainMonitorRecord = 36,
  kGainControlRecord = 37,
  kChannelRecord = 38,
  kSkippedFrameRecord = 39,  // the reason why a frame was not used
  kTachogramRecord = 40,
  kMeasurementRecord = 50,
  kSpotMeasurementRecord = 51,
  kGapFillingBudgetRecord = 52,
  kSpotMeasurementMotionRecord = 54,
  kSnapshotRecord = 55,
  kWearingStatisticsRecord = 56,
  kGapFillingResultRecord = 57,
  kMotionEventRecord = 58,
  kHeartRateCheckRecord = 59,
  kPimboEpisodeRecord = 60,
  kPimboStillnessRecord = 61,
  kPimboHeartRateRecord = 62,
  kHeartRateCheckTimeBudgetRecord = 63,
  kHeartRateEstimateRecord = 126,
  kHeartRateDetectorRecord = 127,
};
u32 telurix_bulk_send(BulkRecordType type, u64 time, const void* data, u32 length);
template <typename T>
u32 telurix_bulk_send(BulkRecordType type, u64 time, const T& record) {
  return telurix_bulk_send(type, time, &record, sizeof record);
}

struct ArbiterResult;
u32 telurix_result_report_send(const ArbiterResult& result);

// Reports the beginning and end of a measurement other than the continuous one.
struct MeasurementStart {
  u64 time;
  u32 code, duration;
};
void telurix_episode_start_report(const MeasurementStart& start);
struct MeasurementEnd {
  u64 duration;
  u32 code;
};
void telurix_episode_end_report(const MeasurementEnd& end);
