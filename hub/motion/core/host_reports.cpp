#include "hub/motion/core/host_reports.h"

#include <algorithm>
#include <cstring>

#include "hub/motion/compass/calibration.h"
#include "hub/motion/core/log.h"
#include "hub/motion/core/reports.h"
#include "hub/motion/core/service.h"
#include "kernel/image/version.h"

void HostReports::start(RunLoop& main) {
  activity_.attach<&HostReports::report_activity>(this, main);
  steps_.attach<&HostReports::report_steps>(this, main);
  quiet_.attach<&HostReports::report_stillness>(this, main);
  elevation_.attach();
  fall_state_.attach<&HostReports::report_fall_state>(this, main);
  announcement_.attach<&HostReports::announce>(this, main);
  calibration_.attach<&HostReports::report_calibration>(this, main);
  announcement_.signal();
  calibration_.signal();
}

void HostReports::configure(const Configuration& wanted) {
  activity_.setEnabled(wanted.activity_reports);
  steps_.setEnabled(wanted.step_reports);
  quiet_.setEnabled(wanted.step_reports);
  elevation_.setEnabled(wanted.step_reports);
  fall_state_.setEnabled(wanted.on_body_detection);

  const Configuration before = std::exchange(configuration_, wanted);
  if (!before.activity_reports && wanted.activity_reports) has_reported_activity_ = false;
  if (!before.step_reports && wanted.step_reports) has_reported_steps_ = false;
  if (!before.on_body_detection && wanted.on_body_detection) has_reported_fall_state_ = false;
  if (wanted.sends_state) resend_all_reports();
}

void HostReports::resend_all_reports() {
  report_version();
  if (has_reported_activity_) report_activity(activity_.latest());
  if (has_reported_steps_) {
    report_steps(steps_.latest());
    report_stillness(quiet_.latest());
  }
  if (user_) report_user_profile(*user_);
  if (has_reported_fall_state_) report_fall_state(fall_state_.latest());
}

void HostReports::report_activity(const ActivityResult& result) {
  const MotionStateRecord& state = result.state;
  QVR_LOG("onActivity: %08x", state.activityCode);
  has_reported_activity_ = true;
  service_.publish(ActivityReport{.is_valid = state.valid,
                                  .mounted = state.mounted,
                                  .mounted_valid = state.mounted_valid,
                                  .activity = state.activityCode,
                                  .travels_fast = state.fastTravel,
                                  .is_moving = state.moving,
                                  .number = activity_reports_++,
                                  .now = HMX_get_time(),
                                  .classified = state.classifyTime,
                                  .simulated_state = state.simulated_state,
                                  .has_forearm = static_cast<u8>(result.has_forearm),
                                  .posture = result.posture,
                                  .rhythm = result.rhythm,
                                  .tilt = result.tilt,
                                  .slow_swing = result.slow_swing,
                                  .slow_rate = result.slow_rate,
                                  .walking_band = result.walking_band,
                                  .forearm_band = result.forearm_band,
                                  .fast_forearm_band = result.fast_forearm_band,
                                  .session_start = state.sessionStart,
                                  .session_reported = state.sessionReportTime,
                                  .session = state.sessionCode,
                                  .simulated_posture = state.simulated_posture,
                                  .kind = state.subStateKind,
                                  .reason = state.subStateReason,
                                  .light = state.lightAverage});
}

void HostReports::report_steps(const StepRecord& record) {
  QVR_LOG("onStepCount: %08x", record.totalSteps);
  has_reported_steps_ = true;
  const u64 now = HMX_get_time();
  const ElevationRecord climbed = elevation_.latest();
  service_.publish(
      StepReport{
          .stride = record.strideAverage,
          .energy = record.energyClass,
          .steps = record.totalSteps,
          .floors_up = climbed.floors_up,
          .floors_down = climbed.floors_down,
          .ascended = climbed.ascended,
          .descended = climbed.descended,
          .number = step_reports_++,
          .pace = record.calibratedPace,
          .seconds = record.totalSteppingSeconds,
          .new_steps = static_cast<u8>(std::min(record.new_steps, u32{255})),
          .false_step_flags = record.falseStepFlags,
          .withdrawn_steps = record.withdrawnSteps,
          .cadence = record.calibratedCadence,
          .since_first_step = record.firstStepTime ? static_cast<u32>(now - record.firstStepTime) : 0,
          .climb_direction = climbed.direction,
          .climb_flags = climbed.flags,
          .temperature = climbed.temperature,
          .pressure_range = climbed.pressure_range,
          .pressure = climbed.pressure,
      },
      kKeepForHost, now);
}

void HostReports::report_stillness(const u8& state) {
  if (std::exchange(reported_quiet_, state) != state)
    service_.publish(ShortReport{ShortReport::kStillness, state});
}

void HostReports::report_fall_state(const u64& state) {
  has_reported_fall_state_ = true;
  service_.publish(
      ShortReport{ShortReport::kFallState, static_cast<u8>(state), static_cast<u8>(state >> 32)});
}

void HostReports::report_calibration(const CompassCalibration& calibration) {
  const auto& matrix = calibration.matrix;
  service_.publish(CalibrationReport{.source = calibration.source,
                                     .resets = calibration.resets,
                                     .agrees_with_history = calibration.agrees_with_history,
                                     .is_host_awake = calibration.is_host_awake,
                                     .offset = to_packed_vector(hard_iron_offset(calibration)),
                                     .scale = {matrix[0][0], matrix[1][1], matrix[2][2]},
                                     .gravity = to_packed_vector(calibration.gravity),
                                     .confidence = calibration.confidence,
                                     .residual = calibration.residual,
                                     .coverage_or_spread = calibration.source == kTurnedAboutOneAxis
                                                               ? calibration.coverage
                                                               : calibration.spread,
                                     .radius_error = calibration.radius_error,
                                     .variance = calibration.variance,
                                     .newest = calibration.newest,
                                     .lowest = calibration.lowest,
                                     .highest = calibration.highest,
                                     .mean = calibration.mean});
}

void HostReports::report_user_profile(const UserProfile& user) {
  UserProfileReport report{.first = user.reserved1};
  const auto record = std::as_bytes(std::span(&user, 1));
  std::memcpy(report.second, record.data() + 2, sizeof report.second);
  std::memcpy(report.body, record.data() + 8, sizeof report.body);
  report.reserved1 = user.reserved5[3];
  report.reserved2 = user.reserved6;
  service_.publish(report);
}

void HostReports::report_version() {
  VersionReport report{};
  const std::string_view version = KSQ_client_version_string;
  version.copy(report.version, sizeof report.version - 1);
  std::memcpy(report.identity, KSQ_version_identity, sizeof report.identity);
  service_.publish(report);
}

void HostReports::announce(const Vector3& value) {
  HMX_service_broadcast_notification({.kind = Notification::motion, .data = bytes_of(value)});
}
