#include "hub/motion/core/topics.h"

#include "hub/motion/impact/protocol.h"

// Defines a channel and its ring. If the ring were a member of the channel, the image file would have to contain it,
// because the channel has nonzero initial values.
#define CHANNEL(name, Entry, size)     \
  namespace {                          \
  constinit Entry name##_ring[size]{}; \
  }                                    \
  constinit QVREventChannel<Entry> channels::name(name##_ring)

CHANNEL(accelerometer, AccelerometerSample, 128);
CHANNEL(high_rate_accelerometer, AccelerometerSample, 864);
CHANNEL(gyroscope, GyroscopeSample, 128);
CHANNEL(raw_gyroscope, GyroscopeSample, 256);
CHANNEL(compass, CompassSample, 128);
CHANNEL(pressure, PressureSample, 288);
CHANNEL(barometer, PressureSample, 32);
CHANNEL(filteredPressureChannel, FilteredPressureSample, 3);
CHANNEL(smoothedPressureChannel, FilteredPressureSample, 3);
CHANNEL(light, LightSample, 12);
CHANNEL(device_motion, DeviceMotionSample, 216);
CHANNEL(low_rate_device_motion, LowRateDeviceMotionSample, 64);
CHANNEL(vertical_motion, VerticalMotionSample, 32);
CHANNEL(impact_axes, TesselAxisRecord, 22);

namespace topics {
constinit Topic<TimedMotionState> recordGroup, epochGroup;
constinit Topic<ActivityResult> stateGroup, activity;
constinit Topic<Vector3> varianceGroup, announcement;
constinit Topic<CourseOverGround> course;
constinit Topic<StepRecord> stepGroup, steps;
constinit Topic<u8> tickGroup;
constinit Topic<GyroBiasRecord> gyro_bias;
constinit Topic<CompassCalibration> compass_calibration;
constinit Topic<ElevationRecord> elevation;
constinit Topic<TesselTriggerResult> impact;
constinit Topic<u64> magnetic_disturbance, fall_state;

constinit Topic<Configuration> configuration;
constinit Topic<ActivitySession> activity_session;
constinit Topic<PressureBiasFit> pressure_bias_fit;
constinit Topic<OnBodyDetection> on_body_detection;
constinit Topic<VisualLocalization> visual_localization;
constinit Topic<ChargeStatus> charge_status;
constinit Topic<BatteryChargePath> charge_path;
constinit Topic<BasebandSpeed> baseband_speed;
constinit Topic<WristOrientation> wrist;
constinit Topic<u32> baseband_loads_firmware, speaker_plays, gyroscope_interval;
}  // namespace topics
