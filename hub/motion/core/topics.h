// All that motion modules tell each other. The records of topics are the producers' own: who listens includes their header
// too. The structures of commands stand in commands.h.
#pragma once
#include "hub/motion/core/events.h"
#include "hub/motion/core/samples.h"

struct ActivityResult;  // activity/records.h
struct TimedMotionState;
struct StepRecord;
struct GyroBiasRecord;       // attitude/gyro_bias_record.h
struct CourseOverGround;     // attitude/attitude_filter.h
struct CompassCalibration;   // compass/calibration_record.h
struct ElevationRecord;      // elevation/elevation_record.h
struct TesselTriggerResult;  // impact/protocol.h
struct TesselAxisRecord;
struct WristOrientation;  // gesture/protocol.h
struct ChargeStatus;      // host_settings.h
struct ChargePath;
struct BasebandSpeed;  // sideband.h
struct Configuration;  // commands.h
struct ActivitySession;
struct PressureBiasFit;
struct OnBodyDetection;
struct VisualLocalization;

namespace channels {  // of samples; beside each how many a second, and how many are kept
extern QVREventChannel<AccelerometerEntry> accelerometer;            // 100, 128
extern QVREventChannel<AccelerometerEntry> fast_accelerometer;       // 800, 864
extern QVREventChannel<GyroscopeEntry> gyroscope;                    // 50, 128: filtered
extern QVREventChannel<GyroscopeEntry> raw_gyroscope;                // 200, 256
extern QVREventChannel<CompassEntry> compass;                        // 100, 128
extern QVREventChannel<PressureEntry> pressure;                      // 240 at most, 288
extern QVREventChannel<PressureEntry> barometer;                     // 25 or 1, 32: for heights
extern QVREventChannel<CleanPressureEntry> filteredPressureChannel;  // 5, 3
extern QVREventChannel<CleanPressureEntry> smoothedPressureChannel;  // 3
extern QVREventChannel<LightEntry> light;                            // 5, 12
extern QVREventChannel<DeviceMotionEntry> device_motion;             // 200, 216
extern QVREventChannel<SlowDeviceMotionEntry> slow_device_motion;    // 100, 64
extern QVREventChannel<VerticalMotionEntry> vertical_motion;         // 32
extern QVREventChannel<TesselAxisRecord> impact_axes;                // 20, 22
}  // namespace channels

namespace topics {
// What the wearer does: of the activity classification, with each batch of samples or as they say.
extern Topic<TimedMotionState> recordGroup;  // each batch
extern Topic<ActivityResult> stateGroup;     // when it has changed
extern Topic<TimedMotionState> epochGroup;   // before each classification
extern Topic<Vector3> varianceGroup;         // of the acceleration, after each classification
extern Topic<StepRecord> stepGroup;          // each 2.56 seconds
extern Topic<u8> tickGroup;                  // whether the wearer is quiet, each batch
extern Topic<ActivityResult> activity;  // the same for those who must not keep the classification running:
extern Topic<StepRecord> steps;         // it runs for these two anyway

extern Topic<GyroBiasRecord> gyro_bias;
extern Topic<CompassCalibration> compass_calibration;
extern Topic<u64> magnetic_disturbance;  // its time
extern Topic<ElevationRecord> elevation;
extern Topic<WristOrientation> wrist;  // how the watch is worn, as the gesture service was told
extern Topic<u64> fall_state;          // two words that the host is told
extern Topic<CourseOverGround> course;
extern Topic<Vector3> announcement;  // to all services
extern Topic<TesselTriggerResult> impact;

// What the host and other services have set.
extern Topic<Configuration> configuration;
extern Topic<ActivitySession> activity_session;
extern Topic<PressureBiasFit> pressure_bias_fit;
extern Topic<OnBodyDetection> on_body_detection;
extern Topic<VisualLocalization> visual_localization;
extern Topic<ChargeStatus> charge_status;
extern Topic<ChargePath> charge_path;
extern Topic<u32> baseband_loads, speaker_plays;  // whether: both disturb the gyroscope
extern Topic<BasebandSpeed> baseband_speed;
extern Topic<u32> gyroscope_interval;  // microseconds; 0: it stands still
}  // namespace topics
