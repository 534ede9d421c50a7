// Sends the sensor samples around an impact to the host. After a weak impact, only a fifth of a second of the fast
// accelerometer is sent; after a strong one, the stored samples of all sensors and those of the next minute. Each
// sample is sent when a newer one replaces it in its history.
#pragma once
#include "hub/motion/core/samples.h"
#include "hub/motion/fall/reports.h"
#include "hub/motion/maths/ring_buffer.h"
#include "hub/motion/recording/formats.h"

class FallRecorder {
 public:
  static constexpr u32 kFastSampleCount = 160;
  using FastSamples = QVRRingBuffer<Vector3, kFastSampleCount>;
  using BatchTimes = QVRRingBuffer<u64, 11>;

  explicit FallRecorder(FallReportReceiver& host) : host_(host) {}

  void start();
  // Starts the recording of a strong impact: sends the samples that the histories already contain, and new samples for
  // up to a minute. `accelerations` and `attitudes` are the numbers of samples in the histories. Rotation rates and
  // attitudes are only recorded if the fall detector is on (`has_detector`).
  void start_full_recording(u32 accelerations, u32 attitudes, bool has_detector);
  bool is_running() const { return end_; }
  void stop();

  // Takes the whole history, and sends its sixteen oldest samples. Must be called before new samples replace them.
  void add_fast_samples(const FastSamples& samples, const BatchTimes& times);

  // These functions take the oldest sample of a history, just before a new sample replaces it.
  void add(const AccelerometerSample& entry);
  void add(const QVRQuaternion& attitude, u64 time);

  void add(const GyroscopeSample& entry);  // rotation rates without the gyroscope's bias
  void clear_rotations() { rotations_.clear(); }
  void add(const PressureSample& entry);

 private:
  struct StoredPressure {
    float pressure;
    u32 time;  // the low 32 bits of the time
  };

  void send(const auto& report) {
    host_.wake_host_for_recording();
    host_.send(report);
  }
  void finish();

  FallReportReceiver& host_;
  u32 remaining_fast_ = 0, remaining_accelerations_ = 0, remaining_rotations_ = 0, remaining_attitudes_ = 0;
  u64 end_ = 0;  // in microseconds; 0: no strong impact is being recorded
  QVRDeltaEncoder accelerations_{kFallFormat};
  QVRRingBuffer<GyroscopeSample, 25> rotations_;
  QVRRingBuffer<StoredPressure, 360> pressures_;
  u64 newest_pressure_ = 0;
};

struct [[gnu::packed]] HighRateRecording {
  static constexpr u32 kSampleCount = 16;
  u8 code = 39;
  PackedVector3 samples[kSampleCount];
  u64 time;
  u32 interval;  // microseconds since the previous sixteen samples
};
struct [[gnu::packed]] RotationRecording {
  u8 code = 37;
  PackedVector3 rate;  // in degrees a second
  u64 time;
};
struct [[gnu::packed]] AttitudeRecording {
  u8 code = 40;
  float attitude[4];  // x, y, z, w
  u64 time;
};
// The pressure is measured 240 times a second, and only the last 360 samples are stored. The recording therefore begins
// 1.5 s before the impact is detected.
struct [[gnu::packed]] PressureRecording {
  u8 code = 43;
  u8 unused[3]{};
  float pressure, temperature;
  u64 time, newest;
};
static_assert(sizeof(HighRateRecording) == 205 && sizeof(RotationRecording) == 21);
static_assert(sizeof(AttitudeRecording) == 25 && sizeof(PressureRecording) == 28);
