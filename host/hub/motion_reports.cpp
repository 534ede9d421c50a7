#include "host/hub/motion_reports.h"

#include <algorithm>
#include <array>

#include "host/text.h"
#include "hub/motion/activity/records.h"
#include "hub/motion/attitude/gyro_protocol.h"
#include "hub/motion/compass/protocol.h"
#include "hub/motion/core/reports.h"
#include "hub/motion/elevation/protocol.h"
#include "hub/motion/fall/recorder.h"
#include "hub/motion/fall/statistics.h"
#include "hub/motion/impact/protocol.h"

namespace host {
std::string activity_name(u32 activity) {
  constexpr struct {
    u32 code;
    const char* name;
  } kNames[] = {{kResting, "resting"},
                {kStill, "still"},
                {kMoving, "moving"},
                {kWalking, "walking"},
                {kRunning, "running"},
                {kCycling, "cycling"},
                {kLightMovement, "gentle"},
                {kExercise, "exercise"},
                {kRidingInVehicle, "travelling"},
                {0, "unknown"}};
  for (const auto& [code, name] : kNames)
    if (code == activity) return name;
  return print("%#x", activity);
}

namespace {
double seconds(u64 microseconds) { return static_cast<double>(microseconds) * 1e-6; }
double seconds(u64 start, u64 end) { return seconds(end) - seconds(start); }

std::string describe(const PingReport& report) { return print("answers %u", report.value); }
std::string describe(const ActivityReport& report) { return "activity: " + activity_name(report.activity); }
std::string describe(const StepReport& report) {
  return print(
      "%u steps, %u new, %u withdrawn, doubts %#x, %u floors up and %u down, %.2f m up and %.2f m down",
      report.steps, report.new_steps, report.withdrawn_steps, report.false_step_flags, report.floors_up,
      report.floors_down, report.ascended / 100.0, report.descended / 100.0);
}
std::string describe(const MotionAlarmReport& report) {
  return print("alarm %u after %.1f s", report.trigger, seconds(report.held));
}
std::string describe(const SedentaryReport& report) {
  return print("stand reminder, kind %u, %d s before its period", report.type, report.time_to_period_start);
}
std::string describe(const UserProfileReport& report) { return print("knows user record %u", report.first); }
std::string describe(const CalibrationReport& report) {
  return print("compass calibrated by %u with confidence %.2f: the device adds %.1f %.1f %.1f uT",
               report.source, report.confidence, report.offset.x, report.offset.y, report.offset.z);
}
std::string describe(const VersionReport& report) { return "version " + text_of(report.version); }
std::string describe(const BasebandSpeedReport& report) { return print("baseband speed %u", report.speed); }
std::string describe(const ActivityDiagnostics& report) {
  return print("cycling %.2f, forearm %.2f", report.cycles_now, report.forearm);
}

std::string describe(const GyroTemperatureReport& report) {
  return print("gyroscope between %.1f and %.1f C", report.lowest, report.highest);
}
std::string describe(const GyroEstimationReport& report) {
  return print("gyroscope's bias %.2e %.2e %.2e rad/s at %.1f C, event %u", report.dynamic.x,
               report.dynamic.y, report.dynamic.z, report.temperature, report.event);
}
std::string describe(const GyroBiasReport& report) {
  return print("gyroscope's whole bias %.2e %.2e %.2e rad/s%s", report.bias.x, report.bias.y, report.bias.z,
               report.is_ready ? "" : ", not ready");
}
std::string describe(const GyroscopeReport& report) {
  return print("gyroscope ran for %.1f s, at most %.0f degrees/s", seconds(report.active_time),
               report.peak_rotation_rate);
}
std::string describe(const GyroRunReport& report) {
  return print("gyroscope's run %u of the day took %.1f of %.1f s", report.number, report.duration,
               report.total);
}

std::string describe(const CompassReport& report) {
  return print("%llu samples of the compass", static_cast<unsigned long long>(report.samples));
}
std::string describe(const MagneticDisturbance& report) {
  return print("compass cleaned %.1f s after one of %u disturbances", seconds(report.since_event),
               report.events);
}

std::string describe(const ClimbReport& report) {
  return print("climbed %.2f m in all", report.climbed / 100.0);
}
std::string describe(const HeightReport& report) {
  return print("pressure %.1f Pa at %.1f C", report.pressure, report.temperature);
}
std::string describe(const ElevationSegmentReport& report) {
  return print("%.1f m within %.1f s, by stairs with probability %.2f", report.altitude_change,
               seconds(report.start, report.end), report.probability);
}

std::string describe(const TesselRecord& report) {
  return print("impact collection in state %u: %u entries of stream %u", report.state, report.count,
               report.stream);
}

std::string describe(const ImpactReport& report) {
  constexpr const char* kAlerts[] = {"", ", alert", ", alert cancelled", ", alert answered"};
  const FallImpactRecord& impact = report.impact;
  const char* kind = impact.isNearFall ? "near fall" : "impact";
  if (impact.isFall) kind = "fall";
  return print("%s of %.1f g%s", kind, impact.peakMagnitude(),
               kAlerts[static_cast<u8>(impact.alertStatus) & 3]);
}
std::string describe(const FallStatusReport& report) {
  constexpr struct {
    u64 reason;
    const char* text;
  } kReasons[] = {{kImpactComplete, "is looked at"},
                  {kAlreadyMonitoring, "belongs to one before"},
                  {kImpactTooWeak, "too weak"},
                  {kNotOnGround, "no ground"},
                  {kRegularJolts, "even jolts"},
                  {kNotClassified, "no fall"},
                  {kNotFromBicycle, "not from a bicycle"},
                  {kAlreadyAlerted, "after an alert"},
                  {kStateMachineOff, "nobody watches"},
                  {7 * kRhythmInSamplesAt100Hz, "the wearer goes on in a rhythm"},
                  {kRegularPeaks, "regular jolts follow"},
                  {kNoMotionAtAll, "the device lies somewhere"},
                  {kRegularArmTurns, "the arm swings"},
                  {kNotStill, "the wearer moves"},
                  {kMovedAfterImpact, "too many jolts follow"},
                  {kHandledByOtherStateMachine, "the other machine's"},
                  {kContinuedRiding | kKeptCycling, "the wearer rides on"},
                  {kCancelledUnsent, "the wearer recovers"},
                  {kEmergencyCallSent | kEmergencyCallNotSent, "an emergency"}};
  std::string line = "impact:";
  for (const auto& [reason, text] : kReasons)
    if (report.reason & reason) line += (line.back() == ':' ? " " : ", ") + std::string(text);
  return line;
}
std::string describe(const EarlyEvaluationReport& report) {
  return print("ten seconds after an impact: rhythms %.2f %.2f %.2f, %d hard peaks", report.readings[0],
               report.readings[1], report.readings[2], static_cast<s32>(report.peakCount));
}
std::string describe(const FallDistanceReport& report) { return print("fell %.2f m", report.distance); }
std::string describe(const PeakHistogram& report) { return print("%u impacts by their peaks", report.count); }
std::string describe(const JerkHistogram& report) { return print("%u impacts by their jerks", report.count); }
std::string describe(const ImpactCodeCounts& report) { return print("peaks of %u impacts", report.count); }
std::string describe(const RecordingReport& report) {
  return print("recorded: piece %u of block %u of stream %u", report.piece, report.block, report.stream);
}
std::string describe(const HighRateRecording& report) {
  return print("recorded: fast accelerometer at %.3f s", seconds(report.time));
}
std::string describe(const RotationRecording& report) {
  return print("recorded: gyroscope at %.3f s", seconds(report.time));
}
std::string describe(const AttitudeRecording& report) {
  return print("recorded: attitude at %.3f s", seconds(report.time));
}
std::string describe(const PressureRecording& report) {
  return print("recorded: pressure %.1f Pa at %.3f s", report.pressure, seconds(report.time));
}

std::string describe(const ShortReport& report) {
  switch (report.code) {
    case ShortReport::kBadConfiguration: return "bad configuration";
    case ShortReport::kWakeRequest: return print("wakes its host, reason %u", report.value);
    case ShortReport::kFallState: return print("fall state %u %u", report.value, report.second);
    case ShortReport::kStillness: return print("quiet state %u", report.value);
    case ShortReport::kSki: return report.value == 1 ? "the lift has arrived" : "the descent begins";
    case ShortReport::kRecordingBegins: return "recorded: an impact";
    case ShortReport::kRecordingEnds: return "recorded: until here";
  }
  return {};
}

template <typename... Reports>
consteval bool are_report_codes_unique() {
  std::array codes{u32{Reports{}.code}...};
  std::ranges::sort(codes);
  return std::ranges::adjacent_find(codes) == codes.end();
}

template <typename... Reports>
std::string describe_matching_report(std::span<const std::byte> report) {
  static_assert(are_report_codes_unique<Reports...>(), "a new report has the code of another one");
  std::string line;
  const auto try_as = [&]<typename Report>(const Report& empty) {
    if (report.size() != sizeof(Report) || std::to_integer<u8>(report[0]) != empty.code) return false;
    line = describe(Reader(report).read<Report>());
    return true;
  };
  (try_as(Reports{}) || ...);
  return line;
}
}  // namespace

std::string describe_motion_report(std::span<const std::byte> report) {
  const std::string line = describe_matching_report<
      PingReport, ActivityReport, StepReport, MotionAlarmReport, SedentaryReport, UserProfileReport,
      CalibrationReport, VersionReport, BasebandSpeedReport, ActivityDiagnostics, GyroTemperatureReport,
      GyroEstimationReport, GyroBiasReport, GyroscopeReport, GyroRunReport, CompassReport,
      MagneticDisturbance, ClimbReport, HeightReport, ElevationSegmentReport, TesselRecord, ImpactReport,
      FallStatusReport, EarlyEvaluationReport, FallDistanceReport, PeakHistogram, JerkHistogram,
      ImpactCodeCounts, RecordingReport, HighRateRecording, RotationRecording, AttitudeRecording,
      PressureRecording>(report);
  if (line.empty() && report.size() == sizeof(ShortReport))
    return describe(Reader(report).read<ShortReport>());
  return line;
}

}  // namespace host
