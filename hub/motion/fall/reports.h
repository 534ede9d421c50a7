// Reports about falls for the host, and the interface through which they are sent.
#pragma once
#include "common/bytes.h"
#include "hub/motion/core/reports.h"
#include "hub/motion/fall/impact_record.h"

// Values of MotionAlarmReport::trigger. If the wearer has not moved 30 seconds after a kFallAlarm, the same alarm is
// sent again, followed by a FallStatusReport with kEmergencyCallSent. If the wearer has recovered, an ImpactReport with
// FallAlert::cancelled follows instead.
enum FallAlarm : u32 { kFallAlarm = 17, kNearFallAlarm = 18 };

// The reasons why there was no alert after an impact, and what has happened to an alert.
enum FallDecisionReason : u64 {
  kNoReason = 0,
  kImpactComplete = 0x1,
  kAlreadyMonitoring = 0x2,
  kImpactTooWeak = 0x20,
  kNotOnGround = 0x40,
  kRegularJolts = 0x80,
  kNotClassified = 0x100,
  kNotFromBicycle = 0x200,
  kAlreadyAlerted = 0x400,
  kStateMachineOff = 0x800,
  // Rhythmic movement after the impact in the samples at 100 Hz; the next two bits: at 50 and at 25 Hz.
  kRhythmInSamplesAt100Hz = 0x100000,
  kRegularPeaks = 0x1000000,
  kNoMotionAtAll = 0x2000000,  // the watch is not on a wrist
  kRegularArmTurns = 0x4000000,
  kNotStill = 0x8000000,
  kMovedAfterImpact = 0x200000000,
  kHandledByOtherStateMachine = 0x800000000,
  kContinuedRiding = 0x8000000000,
  kKeptCycling = 0x10000000000,
  kCancelledUnsent = 0x800000000000,
  kEmergencyCallNotSent = 0x100000000000000,
  kEmergencyCallSent = 0x2000000000000000,
};

struct [[gnu::packed]] ImpactReport {
  u8 code = 32;
  FallImpactRecord impact;
};
struct [[gnu::packed]] FallStatusReport {
  u8 code = 44;
  u32 operatingMode;
  u64 reason;
  u64 impactTimestamp, sentAt;
};
struct [[gnu::packed]] EarlyEvaluationReport {
  u8 code = 41;
  u64 time, impactTimestamp, sentAt;
  u16 number;
  float readings[3];
  u32 peakCount;
  float peakIrregularity;
  u32 window_flags;
  u64 window_start, window_end;
  u8 unused[2]{};
};
struct [[gnu::packed]] FallDistanceReport {
  u8 code = 57;
  u64 sentAt, impactTimestamp;
  u8 operatingMode;
  u64 peakTimestamp;
  // Altitudes before and after the impact, in metres. NaN, like `distance`: unknown, for example after a rest, when the
  // pressure is measured too seldom, or on stairs, where the altitude changes all the time.
  float before, after;
  u64 before_time, after_time;
  float distance;
  u8 unused[3]{};
};
static_assert(sizeof(ImpactReport) == 157 && sizeof(FallStatusReport) == 29);
static_assert(sizeof(EarlyEvaluationReport) == 69 && sizeof(FallDistanceReport) == 57);

class FallReportReceiver {
 public:
  virtual void publish(std::span<const std::byte> report) = 0;
  virtual void wake_host_for_fall() = 0;  // wakes the host unless it is awake
  virtual void wake_host_for_recording() = 0;
  virtual bool is_awake() const = 0;
  virtual u64 now() const = 0;  // in microseconds

  template <typename Report>
  void send(const Report& report) {
    publish(bytes_of(report));
  }

 protected:
  ~FallReportReceiver() = default;
};

class FallReporter {
 public:
  constexpr explicit FallReporter(FallReportReceiver& host) : host(host) {}

  void sendImpact(FallImpactRecord& record, bool newImpact, float min_peak);
  void sendStatus(u64 impactTimestamp, u8 operatingMode, u64 reason);

  FallReportReceiver& host;
  bool keepLastFall = false, alwaysWake = false;
  FallImpactRecord last_fall;  // the last fall with an alert

 private:
  u8 sent_ = 0;  // number of reports of the current impact
  u16 next_id_ = 0;
};
