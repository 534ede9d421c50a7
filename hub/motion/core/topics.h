// All topics and channels through which motion modules exchange data. A topic's record is defined in a header of the
// producer's folder, which subscribers have to include, too. The structures of commands are in commands.h.
#pragma once
#include "hub/motion/core/events.h"
#include "hub/motion/core/samples.h"

// Each comment names the header that defines this structure and the following ones.
struct ActivityResult;  // in activity/records.h
struct TimedMotionState;
struct StepRecord;
struct GyroBiasRecord;       // in attitude/gyro_bias_record.h
struct CourseOverGround;     // in attitude/attitude_filter.h
struct CompassCalibration;   // in compass/calibration_record.h
struct ElevationRecord;      // in elevation/elevation_record.h
struct TesselTriggerResult;  // in impact/protocol.h
struct TesselAxisRecord;
struct WristOrientation;  // in gesture/protocol.h
struct ChargeStatus;      // in host_settings.h
struct BatteryChargePath;
struct BasebandSpeed;  // in sideband.h
struct Configuration;  // in commands.h
struct ActivitySession;
struct PressureBiasFit;
struct OnBodyDetection;
struct VisualLocalization;

// Channels of samples. The comments show the number of samples a second, if it is constant, and how many samples the
// channel stores.
namespace channels {
extern QVREventChannel<AccelerometerSample> accelerometer;            // 100 a second, stores 128
extern QVREventChannel<AccelerometerSample> high_rate_accelerometer;  // 800 a second, stores 864
extern QVREventChannel<GyroscopeSample> gyroscope;                    // 50 a second (filtered), stores 128
extern QVREventChannel<GyroscopeSample> raw_gyroscope;                // 200 a second, stores 256
extern QVREventChannel<CompassSample> compass;                        // 100 a second, stores 128
extern QVREventChannel<PressureSample> pressure;                      // at most 240 a second, stores 288
extern QVREventChannel<PressureSample> barometer;  // 25 or 1 a second, for altitudes; stores 32
extern QVREventChannel<FilteredPressureSample> filteredPressureChannel;    // 5 a second, stores 3 samples
extern QVREventChannel<FilteredPressureSample> smoothedPressureChannel;    // stores 3 samples
extern QVREventChannel<LightSample> light;                                 // 5 a second, stores 12
extern QVREventChannel<DeviceMotionSample> device_motion;                  // 200 a second, stores 216
extern QVREventChannel<LowRateDeviceMotionSample> low_rate_device_motion;  // 100 a second, stores 64
extern QVREventChannel<VerticalMotionSample> vertical_motion;              // stores 32 samples
extern QVREventChannel<TesselAxisRecord> impact_axes;                      // 20 a second, stores 22
}  // namespace channels

namespace topics {
// The wearer's activity, from the activity classification.
extern Topic<TimedMotionState> recordGroup;  // posted with each batch of samples
extern Topic<ActivityResult> stateGroup;     // posted every 2.56 seconds and after each change
extern Topic<TimedMotionState> epochGroup;   // posted before each classification
extern Topic<Vector3> varianceGroup;         // variance of the acceleration, posted after each classification
extern Topic<StepRecord> stepGroup;          // posted every 2.56 seconds
extern Topic<u8> tickGroup;                  // whether the wearer is quiet, posted with each batch of samples
// These topics contain the same activities and steps as `stateGroup` and `stepGroup`, so modules may subscribe to
// either. The modules that copy them (feeds/relays.cpp) keep the classification running, even if nobody subscribes.
extern Topic<ActivityResult> activity;
extern Topic<StepRecord> steps;

extern Topic<GyroBiasRecord> gyro_bias;
extern Topic<CompassCalibration> compass_calibration;
extern Topic<u64> magnetic_disturbance;  // time of the disturbance
extern Topic<ElevationRecord> elevation;
// On which wrist the watch is worn, and the side of the crown. The gesture service receives them from the host.
extern Topic<WristOrientation> wrist;
extern Topic<u64> fall_state;  // bits 0 to 7 and 32 to 39 are the two bytes of ShortReport::kFallState
extern Topic<CourseOverGround> course;
// Each value that is posted here is sent to all services of this image, as a Notification::motion. No module posts any.
extern Topic<Vector3> announcement;
extern Topic<TesselTriggerResult> impact;

// Settings from the host and from other services.
extern Topic<Configuration> configuration;
extern Topic<ActivitySession> activity_session;
extern Topic<PressureBiasFit> pressure_bias_fit;
extern Topic<OnBodyDetection> on_body_detection;
extern Topic<VisualLocalization> visual_localization;
extern Topic<ChargeStatus> charge_status;
extern Topic<BatteryChargePath> charge_path;
// These topics say whether the baseband loads its firmware, and whether the speaker plays. Both disturb the gyroscope.
extern Topic<u32> baseband_loads_firmware, speaker_plays;
extern Topic<BasebandSpeed> baseband_speed;
extern Topic<u32> gyroscope_interval;  // in microseconds; 0: the gyroscope is off
}  // namespace topics
