// Sends results of the modules to the host: activities, steps, floors, falls and the compass's calibration. The host
// gets only the results that it has requested. Runs on the main run loop.
#pragma once
#include <optional>

#include "hub/motion/activity/records.h"
#include "hub/motion/compass/calibration_record.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/core/topics.h"
#include "hub/motion/elevation/elevation_record.h"

class QVRHMXService;

class HostReports {
 public:
  constexpr explicit HostReports(QVRHMXService& service) : service_(service) {}

  void start(RunLoop& main);
  void configure(const Configuration& wanted);
  void store_user_profile(const UserProfile& user) { user_ = user; }

 private:
  void report_activity(const ActivityResult& result);
  void report_steps(const StepRecord& record);
  void report_stillness(const u8& state);
  void report_fall_state(const u64& state);
  void report_calibration(const CompassCalibration& calibration);
  void report_user_profile(const UserProfile& user);
  void report_version();
  void announce(const Vector3& value);
  void resend_all_reports();

  QVRHMXService& service_;
  Subscription<ActivityResult> activity_{topics::activity};
  Subscription<StepRecord> steps_{topics::steps};
  Subscription<u8> quiet_{topics::tickGroup};
  Subscription<ElevationRecord> elevation_{topics::elevation};
  Subscription<u64> fall_state_{topics::fall_state};
  Subscription<Vector3> announcement_{topics::announcement};
  Subscription<CompassCalibration> calibration_{topics::compass_calibration};

  Configuration configuration_{};
  std::optional<UserProfile> user_;
  bool has_reported_activity_ = false, has_reported_steps_ = false, has_reported_fall_state_ = false;
  u8 reported_quiet_ = 0;
  u32 activity_reports_ = 0, step_reports_ = 0;
};
