#include "sense/heart_rate/device/reports.h"

#include "sense/heart_rate/device/mode.h"
#include "sense/heart_rate/results/result.h"
#include "sense/optical/algorithm.h"
#include "sense/optical/votes.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/record_reports.h"
#include "sense/platform/interfaces/state_report.h"

u8 report_tag;

u32 telurix_iface_send(const void* report, u32 length) {
  return comm_iface_send(kTelurix, report, length, kSendImmediately);
}
u32 telurix_iface_send_wake(const void* report, u32 length) {
  return comm_iface_send(kTelurix, report, length, kSendAndWakeHost);
}

namespace {
// Numbers of the reports that can wake the host.
enum ReportId : u8 {
  kResultReport = 0x80,
  kBeatReport = 0x88,
  kTachogramReport = 0x89,
  kMeasurementStartReport = 0x92,
  kMeasurementEndReport = 0x93,
  kWearReport = 0x96,
  kHistoryStatusReport = 0x97,
  kDrosselReport = 0x9B
};

bool wakes_host(u8 report) {
  if (heart_rate_mode() != kContinuousMode) return false;
  const u32 running = optical_alg_running_mask(kHeartRateGroup, kPrimaryAlgorithmList);
  switch (report) {
    case kResultReport: return has_algorithm(running, kVarianceArbiter) || has_algorithm(running, 0);
    case kBeatReport:
    case kTachogramReport: return has_algorithm(running, kTachogram);
    case kMeasurementStartReport:
    case kMeasurementEndReport:
    case kWearReport:
    case kHistoryStatusReport: return true;
    case kDrosselReport: return has_algorithm(running, kDrossel);
    default: return false;
  }
}
}  // namespace

u32 telurix_report_route(const void* report, u32 length) {
  const bool wakes = wakes_host(*static_cast<const u8*>(report));
  return (wakes ? telurix_iface_send_wake : telurix_iface_send)(report, length);
}

#pragma pack(push, 1)
namespace {
struct MeasurementStartReport {
  u8 id = kMeasurementStartReport;
  u16 sequence;
  u8 tag;
  u16 is_without_reading;
  u64 time;
  u32 code, duration;
};
static_assert(sizeof(MeasurementStartReport) == 22);

struct MeasurementEndReport {
  u8 id = kMeasurementEndReport;
  u16 sequence;
  u8 tag;
  u64 duration;
  u32 code;
};
static_assert(sizeof(MeasurementEndReport) == 16);
}  // namespace
#pragma pack(pop)

u32 telurix_bulk_send(BulkRecordType type, u64 time, const void* data, u32 length) {
  static u16 sequence;
  return send_record({type, time, report_tag, {static_cast<const u8*>(data), length}}, sequence, sequence,
                     telurix_report_route);
}

u32 telurix_result_report_send(const ArbiterResult& r) {
  return telurix_send(HeartRateReport{.time = r.time,
                                      .kind = r.kind,
                                      .elapsed = r.elapsed,
                                      .heart_rate = r.heart_rate,
                                      .best = r.best,
                                      .valid = r.valid != 0,
                                      .confidence = r.confidence,
                                      .flags = r.flags,
                                      .variability = r.variability,
                                      .spread = r.spread,
                                      .motion_count = r.motion_count,
                                      .wear_score = r.wear_score});
}

// While an episode (a longer measurement that the scheduler has started) is in progress, this vote notifies the system
// management controller that the optical sensor measures.
constexpr u32 kMeasurementVoteClientId = 1;

// The reports about episodes are repeated until the host has received them: the host ends some of the episodes, so it
// must know whether one is in progress.
static constinit StateReport measurement_report(kTelurix);
template <typename Report>
static bool send_measurement_report(Report report) {
  static_assert(sizeof report <= StateReport::kMaxSize);
  telurix_set_sequence_number(report);
  return measurement_report.send(&report, sizeof report,
                                 wakes_host(report.id) ? kSendAndWakeHost : kSendImmediately);
}

void telurix_episode_start_report(const MeasurementStart& start) {
  constexpr u32 kWithoutReading = 4;
  hw_arbiter_client_vote(kMeasurementVoteClientId);
  send_measurement_report(MeasurementStartReport{.is_without_reading = start.code == kWithoutReading,
                                                 .time = start.time,
                                                 .code = start.code,
                                                 .duration = start.duration});
}

void telurix_episode_end_report(const MeasurementEnd& end) {
  hw_arbiter_client_unvote(kMeasurementVoteClientId);
  if (send_measurement_report(MeasurementEndReport{.duration = end.duration, .code = end.code}))
    comm_wake_host(kTelurix);
}
