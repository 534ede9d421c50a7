// Measures the height of a fall: the altitude before the impact minus the altitude after it. Each altitude is measured
// during a second of constant pressure.
#pragma once
#include <array>

#include "hub/motion/core/state_machine.h"
#include "hub/motion/fall/reports.h"
#include "hub/motion/maths/ring_buffer.h"

struct PressureReading {
  u64 time;
  float pressure;  // in pascals
};
// The pressure samples of the last seven seconds. A gap in the samples removes all earlier ones.
class PressureHistory : public QVRRingBuffer<PressureReading, 35> {
 public:
  void push(const PressureReading& sample) {
    constexpr u64 kMaxGapTime = 500'000;
    if (count() && sample.time > newest().time + kMaxGapTime) clear();
    QVRRingBuffer::push(sample);
  }
};

class FallDistance {
 public:
  FallDistance(FallReportReceiver& host, FallImpactRecord& impact) : host_(host), impact_(impact) {}

  void startDistance();  // starts the measurement for the impact's current record
  void abort_evaluation() { machine_.reset(kIdle); }
  void add(const PressureHistory& history);

 private:
  enum State : u8 { kIdle, kSearchingAltitudeBeforeImpact, kSearchingAltitudeAfterImpact };
  enum Event : u8 {
    kImpact,
    kAltitudeBeforeImpactFound,
    kNoAltitudeBeforeImpact,
    kAltitudeAfterImpactFound,
    kNoAltitudeAfterImpact
  };
  struct StableAltitude {
    u64 time = 0;
    float altitude = std::numeric_limits<float>::quiet_NaN();
  };
  struct NoArgument {};
  using StateMachine = QVRStateMachine<FallDistance, NoArgument>;
  static const std::array<StateMachine::Transition, 7> kTransitions;

  bool find_altitude_before_impact(const PressureHistory& history);
  bool find_altitude_after_impact(const PressureHistory& history);

  void log_impact(const NoArgument&);
  void log_altitude_before_impact(const NoArgument&);
  void report_no_altitude_before_impact(const NoArgument&);
  void report_no_altitude_after_impact(const NoArgument&);
  void report_distance(const NoArgument&);
  void onDistanceResult(const StableAltitude& before, const StableAltitude& after);

  StateMachine machine_{kTransitions};
  FallReportReceiver& host_;
  FallImpactRecord& impact_;
  u64 peak_ = 0, examined_until_ = 0;
  StableAltitude before_, after_;
};
